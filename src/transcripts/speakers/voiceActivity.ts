/*
 * Runs a voice activity model in ONNX Runtime, one window at a time, and carries its memory from
 * call to call. The constructor tells sound, sample rate, state and result apart by the names of
 * the inputs and outputs, so that models with different names fit. Each call feeds in the kept
 * states and the end of the window before, then keeps what comes out for the next. Windows must
 * therefore come in order, each call awaited before the next, with a reset between recordings.
 */
import type { InferenceSession, Tensor } from 'onnxruntime-node';
import { openSession } from '../../speech/worker/runtime.ts';

export const VAD_WINDOW_SIZE = 512;
const SAMPLE_RATE = 16_000;
/** Where the model doesn't say how large its state is. */
const DEFAULT_VAD_STATE_SHAPE = [2, 1, 64];
/** Newer versions, whose state has that name, want to hear the end of the window before again. */
const CONTEXT = { state: 'state', samples: 64 };

const isState = (name: string) => /state|h|c/i.test(name);
const isSampleRate = (name: string) => /sr|sample.?rate/i.test(name);
/**
 * Makes names comparable: an output stateN becomes staten, which starts with the input name state.
 */
const plain = (name: string) => name.replace(/[^a-z\d]/gi, '').toLowerCase();

/** Says of each 32 ms of sound how likely somebody speaks in them; what came before counts, too. */
export class VoiceActivity {
  readonly #session: InferenceSession;
  readonly #runtime: typeof import('onnxruntime-node');
  readonly #audioInput: string | undefined;
  readonly #states: { input: string; output: string; shape: number[] }[];
  readonly #output: string;
  #values: Record<string, Tensor> = {};
  #context = new Float32Array();

  static async load(path: string): Promise<VoiceActivity> {
    return new VoiceActivity(await openSession(path, 1), await import('onnxruntime-node'));
  }

  private constructor(session: InferenceSession, runtime: typeof import('onnxruntime-node')) {
    const { inputNames, outputNames, inputMetadata } = session;
    const stateOutputs = outputNames.filter(isState);
    this.#session = session;
    this.#runtime = runtime;
    this.#audioInput = inputNames.find((name) => !isState(name) && !isSampleRate(name));
    this.#output = outputNames.find((name) => !isState(name)) ?? (outputNames[0] as string);
    this.#states = inputNames.filter(isState).map((input) => {
      const declared = inputMetadata.find(({ name }) => name === input);
      const shape = declared?.isTensor && declared.shape.length ? declared.shape : DEFAULT_VAD_STATE_SHAPE;
      // A size that the model leaves open counts as 1, so [2, 'batch', 128] becomes [2, 1, 128].
      return {
        input,
        output: stateOutputs.find((name) => plain(name).startsWith(plain(input))) ?? input,
        shape: shape.map((size) => (typeof size === 'number' && size > 0 ? size : 1)),
      };
    });
    this.reset();
  }

  /** Another recording begins. */
  reset(): void {
    const { Tensor } = this.#runtime;
    for (const { input, shape } of this.#states) {
      const size = shape.reduce((product, length) => product * length, 1);
      this.#values[input] = new Tensor('float32', new Float32Array(size), shape);
    }
    // This relies on the states filled in just above. A model without an input of that name gets
    // an empty context, and so the bare window.
    this.#context = new Float32Array(CONTEXT.state in this.#values ? CONTEXT.samples : 0);
  }

  async getProbability(window: Float32Array): Promise<number> {
    if (!this.#audioInput) return 0;
    const { Tensor } = this.#runtime;
    const samples = new Float32Array(this.#context.length + window.length);
    samples.set(this.#context);
    samples.set(window, this.#context.length);
    // The old context has to be copied into samples before it is replaced. With 64 kept samples
    // and a window of 512, 576 go in and the last 64 are kept again; an empty context stays empty.
    this.#context = samples.slice(samples.length - this.#context.length);
    const rate = this.#session.inputNames.find(isSampleRate);
    const results = await this.#session.run({
      ...this.#values,
      [this.#audioInput]: new Tensor('float32', samples, [1, samples.length]),
      ...(rate && { [rate]: new Tensor('int64', [BigInt(SAMPLE_RATE)], [1]) }),
    });
    for (const { input, output } of this.#states) {
      // A state that the model didn't return keeps its former value.
      const next = results[output];
      if (next) this.#values[input] = next;
    }
    // A missing result or NaN counts as 0, no speech.
    return Number(results[this.#output]?.data[0]) || 0;
  }
}
