import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { CORVENA_N_MELS } from './corvenaFeatures.ts';
import type { Log } from './log.ts';
import type { Features } from './logMel.ts';
import type { AneEncoderConfig } from './protocol.ts';

// Four letters each, read as a big-endian number: CENH, CENQ, CENR. The wire itself is little-endian.
const HELLO_MAGIC = 0x43454e48;
const REQUEST_MAGIC = 0x43454e51;
const RESPONSE_MAGIC = 0x43454e52;
const HELLO_HEADER_BYTES = 8;
const REQUEST_HEADER_BYTES = 16;
const RESPONSE_HEADER_BYTES = 24;
/** The first load on a machine includes the system's preparation of the model for its neural engine. */
const START_TIMEOUT_MS = 240_000;
const ENCODE_TIMEOUT_MS = 120_000;
const KILL_DELAY_MS = 2000;
const DEFAULT_WINDOW_FRAMES = 3360;

/** What the helper tells of its model when it is ready. */
interface AneInfo extends Record<string, unknown> {
  windowFrames?: number;
  nMels?: number;
}

interface AneEncoding {
  /** Channel by channel: the value of channel d in frame t at d · frames + t. */
  data: Float32Array;
  dim: number;
  frames: number;
}

interface Job extends Features, PromiseWithResolvers<AneEncoding> {}

/**
 * The client of the helper program that runs the speech encoder through CoreML. Encodes are sent one at a
 * time. After its first failure a client is of no more use; a new one takes its place.
 */
export class CorvenaAneEncoder {
  info: AneInfo | null = null;
  readonly #config: AneEncoderConfig;
  readonly #log: Log;
  #child: ChildProcessWithoutNullStreams | null = null;
  #start: (PromiseWithResolvers<AneInfo> & { timer: NodeJS.Timeout }) | null = null;
  #inFlight: (Job & { id: number; timer: NodeJS.Timeout }) | null = null;
  readonly #queue: Job[] = [];
  #nextRequestId = 1;
  #chunks: Buffer[] = [];
  #buffered = 0;
  /** Until so many bytes have come there is no whole frame to look for. */
  #awaited = 4;
  #failure: Error | null = null;

  constructor(config: AneEncoderConfig, log: Log) {
    this.#config = config;
    this.#log = log;
  }

  get isRunning(): boolean {
    return this.#child !== null && !this.#failure;
  }

  get windowFrames(): number {
    return this.info?.windowFrames ?? DEFAULT_WINDOW_FRAMES;
  }

  get failure(): Error | null {
    return this.#failure;
  }

  start(): Promise<AneInfo> {
    if (this.#start) return this.#start.promise;
    const timer = setTimeout(() => {
      this.#crash(`ANE encoder helper did not become ready within ${START_TIMEOUT_MS} ms`);
    }, START_TIMEOUT_MS);
    this.#start = { ...Promise.withResolvers<AneInfo>(), timer };

    const { helperPath, modelPath, computeUnits } = this.#config;
    const child = spawn(helperPath, [modelPath, '--compute-units', computeUnits]);
    this.#child = child;
    child.stdout.on('data', (chunk: Buffer) => this.#receive(chunk));
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      if (text.trim()) this.#log('info', 'corvena ane helper', { message: text.trim() });
    });
    child.stdin.on('error', (error) => this.#fail(`ANE encoder write failed: ${error.message}`));
    child.on('error', (error) => this.#fail(`ANE encoder helper failed to spawn: ${error.message}`));
    child.on('exit', (code, signal) => {
      this.#fail(`ANE encoder helper exited (code ${code}, signal ${signal})`);
    });
    return this.#start.promise;
  }

  async encode({ features, numFrames }: Features): Promise<AneEncoding> {
    if (!this.isRunning) throw this.#failure ?? new Error('ANE encoder helper is not running');
    if (numFrames < 1) throw new Error('numFrames must be positive');
    if (numFrames > this.windowFrames) {
      throw new Error(
        `chunk of ${numFrames} mel frames exceeds the fixed ANE window of ${this.windowFrames}`,
      );
    }
    if (this.#mels * numFrames > features.length) {
      throw new Error(`ANE encoder wants ${this.#mels} mel channels instead of ${CORVENA_N_MELS}`);
    }
    const job = { features, numFrames, ...Promise.withResolvers<AneEncoding>() };
    this.#queue.push(job);
    this.#sendNext();
    return job.promise;
  }

  /** Doesn't wait for the helper's end. */
  stop(): void {
    const child = this.#child;
    this.#child = null;
    this.#fail('ANE encoder helper stopped');
    if (!child) return;
    child.stdin.end();
    child.kill();
    setTimeout(() => child.kill('SIGKILL'), KILL_DELAY_MS).unref();
  }

  get #mels(): number {
    return this.info?.nMels ?? CORVENA_N_MELS;
  }

  #sendNext(): void {
    if (this.#inFlight || !this.#child) return;
    const job = this.#queue.shift();
    if (!job) return;
    const id = this.#nextRequestId++;
    const timer = setTimeout(() => {
      this.#crash(`ANE encoder timed out after ${ENCODE_TIMEOUT_MS} ms`);
    }, ENCODE_TIMEOUT_MS);
    this.#inFlight = { ...job, id, timer };

    const floats = this.#mels * job.numFrames;
    const header = Buffer.alloc(REQUEST_HEADER_BYTES);
    for (const [i, value] of [REQUEST_MAGIC, id, job.numFrames, floats].entries()) {
      header.writeUInt32LE(value, 4 * i);
    }
    this.#child.stdin.write(header);
    this.#child.stdin.write(Buffer.from(job.features.buffer, job.features.byteOffset, 4 * floats));
  }

  #receive(chunk: Buffer): void {
    this.#chunks.push(chunk);
    this.#buffered += chunk.length;
    if (this.#buffered < this.#awaited) return;

    let bytes = Buffer.concat(this.#chunks);
    while (this.isRunning) {
      this.#awaited = frameSize(bytes);
      if (bytes.length < this.#awaited) break;
      this.#read(bytes.subarray(0, this.#awaited));
      bytes = bytes.subarray(this.#awaited);
    }
    this.#chunks = [bytes];
    this.#buffered = bytes.length;
  }

  #read(frame: Buffer): void {
    const magic = frame.readUInt32LE(0);
    if (magic === HELLO_MAGIC) this.#onHello(frame.toString('utf8', HELLO_HEADER_BYTES));
    else if (magic === RESPONSE_MAGIC) this.#onReply(frame);
    else this.#crash(`ANE encoder sent an unknown frame magic 0x${magic.toString(16)}`);
  }

  #onHello(json: string): void {
    this.info = parseRecord(json);
    this.#log('info', 'corvena ane encoder ready', this.info);
    clearTimeout(this.#start?.timer);
    this.#start?.resolve(this.info);
  }

  #onReply(frame: Buffer): void {
    const id = frame.readUInt32LE(4);
    const job = this.#inFlight;
    if (job?.id !== id) {
      this.#crash(`ANE encoder replied to unknown request id ${id}`);
      return;
    }
    clearTimeout(job.timer);
    this.#inFlight = null;
    if (frame.readUInt32LE(8) === 0) {
      const data = new Float32Array(new Uint8Array(frame.subarray(RESPONSE_HEADER_BYTES)).buffer);
      job.resolve({ data, dim: frame.readUInt32LE(12), frames: frame.readUInt32LE(16) });
    } else {
      job.reject(new Error(frame.toString('utf8', RESPONSE_HEADER_BYTES) || 'ANE encoder failed'));
    }
    this.#sendNext();
  }

  /** Only the first failure counts: those that follow are what it caused. */
  #fail(message: string): void {
    this.#failure ??= new Error(message);
    clearTimeout(this.#start?.timer);
    this.#start?.reject(this.#failure);
    clearTimeout(this.#inFlight?.timer);
    this.#inFlight?.reject(this.#failure);
    this.#inFlight = null;
    for (const job of this.#queue.splice(0)) job.reject(this.#failure);
  }

  /** Whatever the helper still writes would be taken for the next reply, so it has to go. */
  #crash(message: string): void {
    this.#fail(message);
    this.stop();
  }
}

/** How long the frame at the front is, as far as its first bytes tell. */
function frameSize(bytes: Buffer): number {
  if (bytes.length < 4) return 4;
  const magic = bytes.readUInt32LE(0);
  if (magic === HELLO_MAGIC) {
    return bytes.length < HELLO_HEADER_BYTES
      ? HELLO_HEADER_BYTES
      : HELLO_HEADER_BYTES + bytes.readUInt32LE(4);
  }
  if (magic === RESPONSE_MAGIC) {
    if (bytes.length < RESPONSE_HEADER_BYTES) return RESPONSE_HEADER_BYTES;
    const succeeded = bytes.readUInt32LE(8) === 0;
    const payload = succeeded ? 4 * bytes.readUInt32LE(12) * bytes.readUInt32LE(16) : bytes.readUInt32LE(20);
    return RESPONSE_HEADER_BYTES + payload;
  }
  return 4;
}

function parseRecord(json: string): AneInfo {
  try {
    return { ...JSON.parse(json) };
  } catch {
    return {};
  }
}
