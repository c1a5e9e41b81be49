export const TARGET_SAMPLE_RATE = 16_000;

/** Rates that sound is recorded at. A header may claim any other, and 1 Hz would make 16,000 samples of one. */
const LOWEST_RATE = 4000;
const HIGHEST_RATE = 768_000;

const SHORTEST_WAV = 44;

const PCM = 1;
const FLOAT = 3;

/** A buffer over the same memory. */
export const asBuffer = ({ buffer, byteOffset, byteLength }: Uint8Array): Buffer =>
  Buffer.from(buffer as ArrayBuffer, byteOffset, byteLength);

export const isWavFormat = (bytes: Uint8Array): boolean => {
  const header = asBuffer(bytes).toString('latin1', 0, 12);
  return header.startsWith('RIFF') && header.slice(8) === 'WAVE';
};

interface Chunk {
  /** Where its name begins. */
  start: number;
  content: Buffer;
}

/** The last chunk of each name; one that claims to be longer than the file ends with it. */
function readChunks(wav: Buffer): Map<string, Chunk> {
  const chunks = new Map<string, Chunk>();
  for (let start = 12; start + 8 <= wav.length; ) {
    const size = wav.readUInt32LE(start + 4);
    const content = wav.subarray(start + 8, start + 8 + size);
    chunks.set(wav.toString('latin1', start, start + 4), { start, content });
    start += 8 + size + (size % 2);
  }
  return chunks;
}

/** A view of the samples; typed arrays need them aligned, which takes a copy where they aren't. */
function viewSamples(bytes: Buffer, bits: 16 | 32): Int16Array | Float32Array {
  const width = bits / 8;
  const { buffer, byteOffset } = bytes.byteOffset % width === 0 ? bytes : new Uint8Array(bytes);
  const count = Math.floor(bytes.length / width);
  return bits === 16
    ? new Int16Array(buffer, byteOffset, count)
    : new Float32Array(buffer, byteOffset, count);
}

/** One channel, the mean of all. */
function mixDown(samples: Int16Array | Float32Array, channels: number, fullScale: number): Float32Array {
  const mono = new Float32Array(Math.floor(samples.length / channels));
  for (let frame = 0, next = 0; frame < mono.length; frame++) {
    let sum = 0;
    for (let channel = 0; channel < channels; channel++) sum += samples[next++] as number;
    mono[frame] = sum / channels / fullScale;
  }
  return mono;
}

/** 16-bit samples as floats. */
export const readSamples = (bytes: Uint8Array): Float32Array =>
  mixDown(viewSamples(asBuffer(bytes), 16), 1, 32_768);

function resample(input: Float32Array, rate: number): Float32Array {
  if (rate === TARGET_SAMPLE_RATE) return input;
  const ratio = rate / TARGET_SAMPLE_RATE;
  const output = new Float32Array(Math.floor(input.length / ratio));
  for (let i = 0; i < output.length; i++) {
    const position = i * ratio;
    const left = Math.floor(position);
    const right = Math.min(left + 1, input.length - 1);
    const fraction = position - left;
    output[i] = (input[left] as number) * (1 - fraction) + (input[right] as number) * fraction;
  }
  return output;
}

/** The sound of a 16-bit or float WAV as 16 kHz mono; null for everything else. */
export function tryDecodeWav(bytes: Uint8Array): Float32Array | null {
  if (bytes.length < SHORTEST_WAV || !isWavFormat(bytes)) return null;
  const wav = asBuffer(bytes);
  const chunks = readChunks(wav);
  const header = chunks.get('fmt ')?.start;
  if (!header) return null;

  const format = wav.readUInt16LE(header + 8);
  const channels = wav.readUInt16LE(header + 10);
  const rate = wav.readUInt32LE(header + 12);
  const bits = wav.readUInt16LE(header + 22);
  const data = chunks.get('data')?.content;
  if (!data || channels === 0 || rate === 0) return null;
  if (rate < LOWEST_RATE || rate > HIGHEST_RATE) {
    throw new Error(`WAV sample rate can't be audio: ${rate} Hz`);
  }

  if (data.length < (bits / 8) * channels) return new Float32Array();
  if (format === PCM && bits === 16) return resample(mixDown(viewSamples(data, 16), channels, 32_768), rate);
  if (format === FLOAT && bits === 32) return resample(mixDown(viewSamples(data, 32), channels, 1), rate);
  return null;
}

/** The samples of a 16-bit WAV, of all channels as they lie, as little-endian floats. */
export function wavToFloat32Samples(bytes: Uint8Array): Buffer {
  if (!isWavFormat(bytes)) throw new Error('Buffer is not a valid WAV file');
  const data = readChunks(asBuffer(bytes)).get('data')?.content;
  if (!data) throw new Error('WAV data chunk not found');
  return Buffer.from(readSamples(data).buffer);
}

/** The root mean square of little-endian floats. */
export function computeFloat32RMS(bytes: Uint8Array): number {
  const samples = viewSamples(asBuffer(bytes), 32);
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return Math.sqrt(sum / (samples.length || 1));
}
