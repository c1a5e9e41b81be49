/**
 * Runs in the audio thread, which records on while the page is busy. It hands over the first channel in blocks,
 * until it gets any message.
 */

// What that thread offers; the page's own types don't know it.
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

const BLOCK_FRAMES = 4096;

registerProcessor(
  'block-recorder',
  class extends AudioWorkletProcessor {
    #block = new Float32Array(BLOCK_FRAMES);
    #filled = 0;
    #isRunning = true;

    constructor() {
      super();
      this.port.onmessage = () => {
        this.#isRunning = false;
      };
    }

    process(inputs: Float32Array[][]): boolean {
      const samples = inputs[0]?.[0];
      if (samples) {
        this.#block.set(samples, this.#filled);
        this.#filled += samples.length;
      }
      if (this.#filled === BLOCK_FRAMES) {
        this.port.postMessage(this.#block, [this.#block.buffer]);
        this.#block = new Float32Array(BLOCK_FRAMES);
        this.#filled = 0;
      }
      return this.#isRunning;
    }
  },
);
