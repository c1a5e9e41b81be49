/*
 * Builds small WAV files in memory and checks what the reader makes of them: decoded samples, null
 * for what it leaves to others, or an error. The samples are fractions that 16-bit numbers and
 * floats hold exactly, so results are compared without tolerance.
 */
import { expect, test } from 'vitest';
import { computeFloat32RMS, tryDecodeWav, wavToFloat32Samples } from './wavReader.ts';

interface Wav {
  format?: number;
  channels?: number;
  rate?: number;
  bits?: number;
  dataSize?: number;
}

/** A WAV of the given samples, with another chunk of odd length before them. */
function wav(
  data: Int16Array | Float32Array,
  { format = 1, channels = 1, rate = 16_000, bits = 16, dataSize }: Wav = {},
) {
  // RIFF header 12 bytes, format chunk 24, LIST chunk 12 and the data chunk's name and size 8: the
  // samples begin at byte 56.
  const header = Buffer.alloc(12 + 24 + 12 + 8);
  header.write('RIFF....WAVEfmt ');
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(format, 20);
  header.writeUInt16LE(channels, 22);
  header.writeUInt32LE(rate, 24);
  header.writeUInt16LE(bits, 34);
  header.write('LIST', 36);
  // The chunk's 3 bytes end at 47 and a padding byte follows. A reader that forgets the padding
  // would look for the next name at 47 instead of 48.
  header.writeUInt32LE(3, 40);
  header.write('data', 48);
  header.writeUInt32LE(dataSize ?? data.byteLength, 52);
  return Buffer.concat([header, new Uint8Array(data.buffer)]);
}

/**
 * -1 becomes -32,768, the lowest 16-bit value. 1 would wrap round to the same number, so samples
 * must stay below it.
 */
const shorts = (...samples: number[]) => new Int16Array(samples.map((sample) => sample * 32_768));
const floats = (...samples: number[]) => new Float32Array(samples);

test.each([
  ['16-bit', wav(shorts(0.5, -1, 0.25)), [0.5, -1, 0.25]],
  ['float', wav(floats(0.5, -0.75), { format: 3, bits: 32 }), [0.5, -0.75]],
  [
    'stereo at 48 kHz: channels averaged, every third frame',
    wav(shorts(0.5, 0, 0, 0, 0, 0, -0.5, 0.25, 0, 0, 0, 0, 0, 0), { channels: 2, rate: 48_000 }),
    [0.25, -0.125],
  ],
  ['8 kHz: values between the samples', wav(shorts(0, 0.5), { rate: 8000 }), [0, 0.25, 0.5, 0.5]],
  ['data said to be longer than the file', wav(shorts(0.5, 0.25), { dataSize: 0xffff_ffff }), [0.5, 0.25]],
  ['no whole frame', wav(shorts(0.5), { channels: 2 }), []],
  ['24-bit, which ffmpeg reads', wav(shorts(0.5, 0.5, 0.5), { bits: 24 }), null],
  ['another format, which ffmpeg reads', Buffer.from('OggS'.padEnd(60)), null],
])('reads %s', (_what, file, samples) => {
  // Null stays null, while an empty list is truthy and becomes an empty array.
  expect(tryDecodeWav(file)).toEqual(samples && floats(...samples));
});

test('reads a file that begins anywhere in memory', () => {
  const file = wav(floats(0.5, -0.75), { format: 3, bits: 32 });
  const memory = Buffer.alloc(file.length + 1);
  // One byte further on, the samples begin at 57, which 4 doesn't divide. A Float32Array can't be
  // laid over them there, so the reader has to copy.
  file.copy(memory, 1);
  expect(tryDecodeWav(memory.subarray(1))).toEqual(floats(0.5, -0.75));
});

test('refuses a sample rate that would blow up a short file', () => {
  expect(() => tryDecodeWav(wav(shorts(0, 0), { rate: 1 }))).toThrow("WAV sample rate can't be audio: 1 Hz");
});

test('fails on a header that is cut off', () => {
  const file = Buffer.alloc(60);
  file.write('RIFF....WAVEdata');
  file.writeUInt32LE(24, 16);
  // The data chunk at 12 ends at 44, where the format chunk begins. Its bit depth would lie at 44
  // + 22 = 66, beyond the 60 bytes, so the read itself throws.
  file.write('fmt ', 44);
  expect(() => tryDecodeWav(file)).toThrow(RangeError);
});

test('gives plain samples and their loudness', () => {
  const samples = wavToFloat32Samples(wav(shorts(0.5, -0.5)));
  expect([samples.readFloatLE(0), samples.readFloatLE(4)]).toEqual([0.5, -0.5]);
  expect(computeFloat32RMS(samples)).toBe(0.5);
  // No samples are divided by 1 instead of 0, which gives 0 and not NaN.
  expect(computeFloat32RMS(new Uint8Array())).toBe(0);
});
