import { bytesOf } from '../base/floatBytes.ts';
import { wavHeader } from '../speech/common/wavHeader.ts';
import { asBuffer, computeFloat32RMS } from '../speech/wavReader.ts';

/** What a meeting sounds like: 16 bit, mono. */
export const MEETING_SAMPLE_RATE = 24_000;

/** From the rate of the meeting to that of recognition. Every second new sample lies between two old ones. */
export function downsample24kTo16k(pcm: Uint8Array): Buffer {
  const input = asBuffer(pcm);
  const output = Buffer.alloc(Math.floor(Math.floor(pcm.length / 2) / 1.5) * 2);
  for (let i = 0; i * 2 < output.length; i++) {
    const left = input.readInt16LE(Math.floor(i * 1.5) * 2);
    const right = input.readInt16LE(Math.ceil(i * 1.5) * 2);
    output.writeInt16LE(Math.round((left + right) / 2), i * 2);
  }
  return output;
}

export const energyOf = (samples: Float32Array): number =>
  samples.reduce((sum, sample) => sum + sample * sample, 0);

/** How loud it is. */
export const rmsOf = (samples: Float32Array): number => computeFloat32RMS(bytesOf(samples));

export const pcm16ToWav = (pcm: Uint8Array, sampleRate?: number, channels?: number): Buffer =>
  Buffer.concat([wavHeader(pcm.length, sampleRate, channels), pcm]);
