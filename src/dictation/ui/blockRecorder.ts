/**
 * Runs in the audio thread, which records on while the page is busy. It hands over the first channel in blocks; an empty
 * one tells at once that they arrive. A message says after how many frames of all it ends: with the last, unfinished
 * block and then with nothing.
 */

// What that thread offers; the page's own types don't know it.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;
declare const sampleRate: number;

/** The thread gets its samples in steps of this size. */
const STEP_FRAMES = 128;
/** About 50 ms: the capsule's waves follow the loudness of each block. */
const BLOCK_FRAMES = Math.round(sampleRate / 20 / STEP_FRAMES) * STEP_FRAMES;

registerProcessor(
  'block-recorder',
  class extends AudioWorkletProcessor {
    #block = new Float32Array(BLOCK_FRAMES);
    #filled = 0;
    #recorded = 0;
    #end = Number.POSITIVE_INFINITY;
    #isRunning = true;

    constructor() {
      super();
      this.port.postMessage(new Float32Array());
      this.port.onmessage = ({ data: end }: MessageEvent<number>) => {
        this.#end = end;
        this.#endInTime();
      };
    }

    #endInTime() {
      if (!this.#isRunning || this.#recorded < this.#end) return;
      this.#isRunning = false;
      if (this.#filled > 0) this.port.postMessage(this.#block.slice(0, this.#filled));
      this.port.postMessage(null);
    }

    process(inputs: Float32Array[][]): boolean {
      const samples = inputs[0]?.[0];
      if (samples && this.#isRunning) {
        this.#block.set(samples, this.#filled);
        this.#filled += samples.length;
        this.#recorded += samples.length;
      }
      if (this.#filled === BLOCK_FRAMES) {
        this.port.postMessage(this.#block, [this.#block.buffer]);
        this.#block = new Float32Array(BLOCK_FRAMES);
        this.#filled = 0;
      }
      this.#endInTime();
      return this.#isRunning;
    }
  },
);
