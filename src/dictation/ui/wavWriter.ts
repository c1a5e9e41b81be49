const SAMPLE_RATE = 16_000;
const HEADER_BYTES = 44;

/**
 * Writes a 16-bit mono WAV at 16 kHz, the speech engine's own format, while a recording runs, so that little is
 * left to do when it stops.
 */
export class WavWriter {
  readonly #ratio: number;
  readonly #parts: Int16Array[] = [];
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

  finish(): Uint8Array<ArrayBuffer> {
    const dataBytes = this.#samplesWritten * 2;
    const wav = new Uint8Array(HEADER_BYTES + dataBytes);
    writeHeader(new DataView(wav.buffer), dataBytes);
    const samples = new Int16Array(wav.buffer, HEADER_BYTES);
    let end = 0;
    for (const part of this.#parts) {
      samples.set(part, end);
      end += part.length;
    }
    return wav;
  }
}

function writeHeader(header: DataView, dataBytes: number) {
  const name = (offset: number, text: string) => {
    for (let i = 0; i < text.length; i++) header.setUint8(offset + i, text.charCodeAt(i));
  };
  name(0, 'RIFF');
  header.setUint32(4, HEADER_BYTES - 8 + dataBytes, true);
  name(8, 'WAVE');
  name(12, 'fmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true); // PCM
  header.setUint16(22, 1, true); // channels
  header.setUint32(24, SAMPLE_RATE, true);
  header.setUint32(28, SAMPLE_RATE * 2, true);
  header.setUint16(32, 2, true);
  header.setUint16(34, 16, true); // bits
  name(36, 'data');
  header.setUint32(40, dataBytes, true);
}
