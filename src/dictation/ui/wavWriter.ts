import { WAV_HEADER_BYTES, wavHeader } from '../../speech/common/wavHeader.ts';

const SAMPLE_RATE = 16_000;
export const WAV_BYTES_PER_MS = (2 * SAMPLE_RATE) / 1000;

/**
 * Writes a 16-bit mono WAV at 16 kHz, the speech engine's own format, while a recording runs, so that little is
 * left to do when it stops.
 */
export class WavWriter {
  readonly #ratio: number;
  readonly #parts: Int16Array[] = [];
  #partsTaken = 0;
  #samplesRead = 0;
  #samplesWritten = 0;
  #last = 0;

  constructor(inputRate: number) {
    this.#ratio = inputRate / SAMPLE_RATE;
  }

  /** Takes the next samples of the recording; the array may be used again afterwards. */
  add(block: Float32Array): void {
    // Each new sample lies between two old ones, the first perhaps between the last block and this one.
    const end = Math.ceil((this.#samplesRead + block.length - 1) / this.#ratio);
    const part = new Int16Array(end - this.#samplesWritten);
    for (let i = 0; i < part.length; i++) {
      const position = (this.#samplesWritten + i) * this.#ratio - this.#samplesRead;
      const index = Math.floor(position);
      const left = block[index] ?? this.#last;
      const right = block[index + 1] ?? left;
      const value = left + (right - left) * (position - index);
      part[i] = Math.min(Math.max(value, -1), 1) * 32_767;
    }
    this.#parts.push(part);
    this.#samplesRead += block.length;
    this.#samplesWritten = end;
    this.#last = block.at(-1) ?? this.#last;
  }

  /** The samples since the last call, as they will stand in the file. */
  takeNew(): Uint8Array<ArrayBuffer> {
    const parts = this.#parts.slice(this.#partsTaken);
    this.#partsTaken = this.#parts.length;
    return join(parts);
  }

  finish(): Uint8Array<ArrayBuffer> {
    return createWav(this.#parts);
  }
}

function join(parts: Int16Array[], start = 0): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(parts.reduce((end, part) => end + part.byteLength, start));
  const samples = new Int16Array(bytes.buffer, start);
  let end = 0;
  for (const part of parts) {
    samples.set(part, end);
    end += part.length;
  }
  return bytes;
}

export function createWav(parts: Int16Array[]): Uint8Array<ArrayBuffer> {
  const wav = join(parts, WAV_HEADER_BYTES);
  wav.set(wavHeader(wav.length - WAV_HEADER_BYTES));
  return wav;
}
