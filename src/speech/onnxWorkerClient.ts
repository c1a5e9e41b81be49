import { type ChildProcess, fork } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { debugLogger } from '../base/debugLogger.ts';
import { isRunning } from '../base/processUtils.ts';
import type { ShellApp } from '../shell/contract.ts';
import type { WorkerMethod, WorkerMethods, WorkerReply } from './worker/protocol.ts';
import { sendRequest } from './worker/samplesStream.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const MAX_PENDING_REQUESTS = 1000;
const RESPAWN_BACKOFF_MS = [1000, 2000, 4000, 8000, 16_000];
const MAX_RESPAWN_ATTEMPTS = RESPAWN_BACKOFF_MS.length;
const SHUTDOWN_TIMEOUT_MS = 5000;
/** A large model is read from a cold disk. */
const RELOAD_TIMEOUT_MS = 300_000;
/** Between two signs of life lies one run of a model: a second for the full one, two on a single processor. */
const SILENCE_LIMIT_S = 8;
/** Perhaps it was only slow. */
const SECOND_SILENCE_LIMIT_S = 3 * SILENCE_LIMIT_S;

export class WorkerCrashedError extends Error {
  override name = 'WorkerCrashedError';
  constructor(message = 'ONNX worker crashed') {
    super(message);
  }
}

export class WorkerOverloadedError extends Error {
  override name = 'WorkerOverloadedError';
  constructor() {
    super('ONNX worker request queue full');
  }
}

export type WorkerModel = 'corvena' | 'speaker' | 'text';
type LoadMethod = `${WorkerModel}.load`;

/** What became of the models that the worker held when it ended. */
interface ModelEvents {
  lost: [model: WorkerModel];
  restored: [model: WorkerModel];
  /** It can't be loaded again, or the worker died too often. */
  abandoned: [model: WorkerModel, reason: Error];
}

interface Pending {
  method: WorkerMethod;
  resolve: (result: never) => void;
  reject: (reason: Error) => void;
  timer: NodeJS.Timeout;
}

/**
 * The main process's only road to the process in which every model runs. The first request starts that
 * process; when it dies, it is started again after a growing delay and loads the models that it held.
 */
export class OnnxWorkerClient extends EventEmitter<ModelEvents> {
  readonly #startProcess: (env: NodeJS.ProcessEnv) => ChildProcess;
  #app?: Pick<ShellApp, 'getFolder'>;
  #child: ChildProcess | null = null;
  #starting: Promise<ChildProcess> | null = null;
  readonly #pending = new Map<number, Pending>();
  /** The loads to repeat in a new worker. */
  readonly #loads = new Map<LoadMethod, object>();
  #reloading: Promise<unknown> | null = null;
  #nextRequestId = 1;
  #crashCount = 0;
  #pulse: NodeJS.Timeout | undefined;
  #silentSeconds = 0;
  #silenceLimit = SILENCE_LIMIT_S;
  #respawnTimer: NodeJS.Timeout | undefined;
  #gaveUp = false;
  #shuttingDown = false;

  constructor(startProcess = startWorkerProcess) {
    super();
    this.#startProcess = startProcess;
  }

  /** Tells where the worker's log and compiled code belong; without an application it keeps neither. */
  attach(app: Pick<ShellApp, 'getFolder'>): void {
    this.#app = app;
  }

  async request<M extends WorkerMethod>(
    method: M,
    payload: WorkerMethods[M]['payload'],
    { timeoutMs = REQUEST_TIMEOUT_MS }: { timeoutMs?: number } = {},
  ): Promise<WorkerMethods[M]['result']> {
    if (method === 'corvena.unload') {
      // What was unloaded stays so, even when the worker isn't there to be told or is just loading it again.
      this.#loads.delete('corvena.load');
      await this.#reloading;
    }
    // Whoever loads a model begins anew, and need not wait for the next worker either.
    if (isLoad(method)) this.#cancelRespawn();
    this.#refuse();
    if (this.#pending.size >= MAX_PENDING_REQUESTS) this.#evictOldest();
    const child = await this.#start();
    this.#refuse();
    const result = await this.#post(child, method, payload, timeoutMs);
    if (isLoad(method)) this.#loads.set(method, payload);
    return result;
  }

  /** Ends when the worker has. */
  async stop(): Promise<void> {
    this.#shuttingDown = true;
    this.#cancelRespawn();
    const child = this.#child ?? (await this.#starting?.catch(() => null));
    if (!isRunning(child)) return;

    const exit = once(child, 'exit');
    child.send({ id: 0, method: 'shutdown', payload: {} }, () => {});
    const timer = setTimeout(() => child.kill('SIGKILL'), SHUTDOWN_TIMEOUT_MS);
    await exit;
    clearTimeout(timer);
  }

  #refuse(): void {
    if (this.#shuttingDown) throw new WorkerCrashedError('worker shutting down');
    if (this.#gaveUp) throw new WorkerCrashedError('worker unavailable');
    if (this.#respawnTimer) throw new WorkerCrashedError('worker restarting');
  }

  #evictOldest(): void {
    const [id] = this.#pending.keys();
    if (id !== undefined) this.#take(id)?.reject(new WorkerOverloadedError());
  }

  async #start(): Promise<ChildProcess> {
    if (this.#child) return this.#child;
    this.#starting ??= this.#spawn().finally(() => {
      this.#starting = null;
    });
    return this.#starting;
  }

  async #spawn(): Promise<ChildProcess> {
    // Else glibc keeps the gaps that loading a model leaves, a third of its size.
    const env: NodeJS.ProcessEnv = { ...process.env, MALLOC_MMAP_THRESHOLD_: '1000000' };
    if (this.#app) {
      const userData = this.#app.getFolder('userData');
      env.HALVORA_ONNX_WORKER_LOG = join(userData, 'logs', 'onnx-worker.log');
      // Saves the worker from holding the TypeScript compiler.
      env.NODE_COMPILE_CACHE = join(userData, 'compile-cache');
    }
    const child = this.#startProcess(env);
    for (const output of [child.stdout, child.stderr]) {
      if (!output) continue;
      createInterface(output).on('line', (line) => {
        if (line) debugLogger.warn('onnx worker stderr', { line });
      });
    }
    child.stdin?.on('error', () => {}); // it has ended, and its exit tells the callers
    child.on('message', (reply: WorkerReply) => this.#onReply(reply));
    child.on('exit', (code) => this.#onExit(code));
    await once(child, 'spawn');
    // Later errors are those of a broken channel; the exit that follows tells the callers.
    child.on('error', (error) => debugLogger.warn('onnx worker channel failed', { error: error.message }));
    this.#child = child;
    debugLogger.info('onnx worker spawned', { pid: child.pid });
    this.#reloadModels(child);
    return child;
  }

  #reloadModels(child: ChildProcess): void {
    const reloads = Array.from(this.#loads, async ([method, payload]) => {
      try {
        await this.#post(child, method, payload as never, RELOAD_TIMEOUT_MS);
        this.emit('restored', modelOf(method));
      } catch (error) {
        // After one more crash the next worker tries again.
        if (error instanceof WorkerCrashedError) return;
        this.#abandon(method, error as Error);
      }
    });
    this.#reloading = Promise.all(reloads);
  }

  #post<M extends WorkerMethod>(
    child: ChildProcess,
    method: M,
    payload: WorkerMethods[M]['payload'],
    timeoutMs: number,
  ): Promise<WorkerMethods[M]['result']> {
    const id = this.#nextRequestId++;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new Error(`onnx worker request timeout: ${method}`));
      }, timeoutMs);
      this.#pending.set(id, { method, resolve, reject, timer });
      this.#pulse ??= setInterval(() => this.#takePulse(), 1000);
      try {
        sendRequest(child, { id, method, payload });
      } catch (error) {
        this.#take(id)?.reject(error as Error);
      }
    });
  }

  /**
   * Ends a worker that hangs while somebody waits: one that works answers between two runs of its models. Turns are
   * counted, not time, of which much passes while the computer sleeps.
   */
  #takePulse(): void {
    const waiting = [...this.#pending.values()];
    if (waiting.length === 0) {
      clearInterval(this.#pulse);
      this.#pulse = undefined;
      this.#silentSeconds = 0;
    } else if (waiting.some(({ method }) => isLoad(method))) {
      // That may take minutes, and has a limit of its own.
    } else if (++this.#silentSeconds < this.#silenceLimit) {
      this.#child?.send({ id: 0, method: 'ping', payload: {} }, () => {});
    } else {
      debugLogger.error('onnx worker hangs', { silentSeconds: this.#silentSeconds });
      this.#silenceLimit = SECOND_SILENCE_LIMIT_S;
      this.#child?.kill('SIGKILL');
    }
  }

  #take(id: number): Pending | undefined {
    const pending = this.#pending.get(id);
    if (!pending) return undefined;
    this.#pending.delete(id);
    clearTimeout(pending.timer);
    return pending;
  }

  #onReply(reply: WorkerReply): void {
    this.#silentSeconds = 0;
    const pending = this.#take(reply.id);
    if (!pending) return;
    if (!isLoad(pending.method)) this.#silenceLimit = SILENCE_LIMIT_S;
    if ('error' in reply) {
      pending.reject(new Error(reply.error.message));
    } else {
      this.#crashCount = 0;
      pending.resolve(reply.result as never);
    }
  }

  /** The code is null when a signal ended the worker, as a native fault does. */
  #onExit(code: number | null): void {
    const shuttingDown = this.#shuttingDown;
    const details = { code, pending: this.#pending.size, shuttingDown };
    debugLogger[shuttingDown ? 'info' : 'warn']('onnx worker exited', details);
    this.#child = null;
    const crash = new WorkerCrashedError();
    for (const id of this.#pending.keys()) this.#take(id)?.reject(crash);
    if (code !== 0 && !shuttingDown) this.#afterCrash();
  }

  #afterCrash(): void {
    for (const method of this.#loads.keys()) this.emit('lost', modelOf(method));
    this.#crashCount++;
    const crashCount = this.#crashCount;
    if (crashCount > MAX_RESPAWN_ATTEMPTS) {
      this.#gaveUp = true;
      debugLogger.error('onnx worker giving up', { crashCount });
      this.#abandonAll(new WorkerCrashedError('worker unavailable'));
      return;
    }
    const delayMs = RESPAWN_BACKOFF_MS[crashCount - 1];
    debugLogger.info('onnx worker respawn scheduled', { delayMs, crashCount });
    this.#respawnTimer = setTimeout(() => {
      this.#respawnTimer = undefined;
      this.#start().catch((error: Error) => {
        debugLogger.error('onnx worker respawn failed', { error: error.message });
        this.#abandonAll(error);
      });
    }, delayMs);
  }

  #cancelRespawn(): void {
    clearTimeout(this.#respawnTimer);
    this.#respawnTimer = undefined;
  }

  #abandonAll(reason: Error): void {
    for (const method of this.#loads.keys()) this.#abandon(method, reason);
  }

  #abandon(method: LoadMethod, reason: Error): void {
    this.#loads.delete(method);
    this.emit('abandoned', modelOf(method), reason);
  }
}

const isLoad = (method: WorkerMethod): method is LoadMethod => method.endsWith('.load');
const modelOf = (method: LoadMethod) => method.replace('.load', '') as WorkerModel;

function startWorkerProcess(env: NodeJS.ProcessEnv): ChildProcess {
  return fork(join(import.meta.dirname, 'worker/onnxWorker.ts'), {
    env,
    // With less young memory a recording's buffers count as old before it ends, and stay for seconds.
    execArgv: ['--title=halvora-onnx', '--max-old-space-size=512', '--min-semi-space-size=4'],
    serialization: 'advanced',
    silent: true,
  });
}

export const onnxWorkerClient = new OnnxWorkerClient();
