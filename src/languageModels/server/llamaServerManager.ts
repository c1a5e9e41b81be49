/*
 * Runs one llama-server process for one model file, sends chats to it, and ends it after five
 * minutes without a request. Starts wait for their turn, each with the abort signal that was
 * current when it was asked for; a stop skips the queue, so it can break off the start in progress
 * and void those still waiting. `#server` is the state they share: a start puts the new process
 * there before it answers, requests read it, and ending it clears it. The idle timer is set anew
 * after a successful start and whenever the last open request is over.
 */
import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { inTurn } from '../../base/inTurn.ts';
import { findAvailablePort } from '../../base/ports.ts';
import { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import type { GpuBackend, LlamaServerStatus } from '../common/localModelChannels.ts';
import { DIED, environmentFor, LlamaProcess } from './llamaProcess.ts';
import {
  findServerPrograms,
  type Machine,
  type ServerBuild,
  type ServerPrograms,
  thisMachine,
} from './llamaPrograms.ts';

const IDLE_TIMEOUT_MS = 5 * 60 * 1000;

export interface ChatMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

interface CompletionOptions {
  temperature?: number;
  max_tokens?: number;
  /** Only `false` lets a model think aloud. */
  disableThinking?: boolean;
}

/** Serves one language model at a time, and gives its memory back when nobody asks it any more. */
export class LlamaServerManager {
  /** Kept from the first search until somebody installs or deletes a program. */
  cachedServerBinaryPaths?: ServerPrograms;
  /** The build that last started. */
  activeBackend: GpuBackend = null;
  readonly #userDataFolder: string;
  readonly #machine: Machine;
  readonly #pidFile: SidecarPidFile;
  readonly #inTurn = inTurn();
  /** Fired by a stop, for every start that was asked for before. */
  #starts = new AbortController();
  /** The last one; it stays when it ends by itself. */
  #server?: LlamaProcess;
  /**
   * Requests may overlap, so a count and not a flag tells when the last one is over.
   */
  #openRequests = 0;
  #idleTimer?: NodeJS.Timeout;

  constructor(userDataFolder: string, machine = thisMachine) {
    this.#userDataFolder = userDataFolder;
    this.#machine = machine;
    this.#pidFile = new SidecarPidFile(userDataFolder);
  }

  /** It answers, and `inference` may be called. */
  get ready(): boolean {
    return this.#server?.ready ?? false;
  }

  get port(): number | null {
    return this.#server?.port ?? null;
  }

  getServerBinaryPaths(): ServerPrograms {
    // The search runs on the first call and again after `resetGpuDetection`; in between, a program
    // that is added or removed goes unnoticed.
    this.cachedServerBinaryPaths ??= findServerPrograms(join(this.#userDataFolder, 'bin'), this.#machine);
    return this.cachedServerBinaryPaths;
  }

  isAvailable(): boolean {
    return Object.values(this.getServerBinaryPaths()).some(Boolean);
  }

  /** Done when the server answers on that file. */
  start(modelPath: string, { threads = 4 } = {}): Promise<void> {
    // Taken now and not when the turn comes: a stop in between aborts this signal, while a start
    // asked for after that stop gets a fresh one.
    const { signal } = this.#starts;
    return this.#inTurn(() => this.#start(modelPath, threads, signal));
  }

  /** Done when the program has ended; never fails. */
  async stop(): Promise<void> {
    // Aborting comes before ending the process, so that a Vulkan start which fails because of the
    // stop isn't followed by one on the CPU. The new controller is in place before anything is
    // awaited, for starts that are asked for meanwhile.
    this.#starts.abort();
    this.#starts = new AbortController();
    await this.#endServer();
  }

  /** Gives the reply, trimmed. */
  async inference(messages: ChatMessage[], options: CompletionOptions = {}): Promise<string> {
    const server = this.#server;
    if (!server?.ready) throw new Error('llama-server is not running');
    const { temperature = 0.7, max_tokens = 512, disableThinking } = options;
    // The timer must not fire in the middle of an answer; `finally` sets it again, after a failed
    // request too.
    clearTimeout(this.#idleTimer);
    this.#openRequests++;
    try {
      return await server.complete({
        messages,
        temperature,
        max_tokens,
        stream: false,
        ...(disableThinking !== false && { chat_template_kwargs: { enable_thinking: false } }),
      });
    } finally {
      this.#openRequests--;
      this.#awaitIdleness();
    }
  }

  getStatus(): LlamaServerStatus {
    // For `/models/qwen3-8b-q4_k_m.gguf` the name becomes `qwen3-8b-q4_k_m`; without a server both
    // path and name are null.
    const modelPath = this.#server?.modelPath ?? null;
    return {
      available: this.isAvailable(),
      running: this.ready,
      port: this.port,
      modelPath,
      modelName: modelPath && basename(modelPath, '.gguf'),
      backend: this.activeBackend,
      gpuAccelerated: this.activeBackend === 'vulkan' || this.activeBackend === 'metal',
    };
  }

  /** The next start looks for the programs again. */
  resetGpuDetection(): void {
    this.activeBackend = null;
    this.cachedServerBinaryPaths = undefined;
  }

  async #start(modelPath: string, threads: number, signal: AbortSignal): Promise<void> {
    if (this.ready && this.#server?.modelPath === modelPath) return;
    // The old server ends before the new one loads, so they don't compete for memory. A start that
    // then fails for want of a program or a model file leaves no server running.
    await this.#endServer();
    const { metal, vulkan, cpu } = this.getServerBinaryPaths();
    if (!metal && !vulkan && !cpu) throw new Error('llama-server binary not found');
    if (!existsSync(modelPath)) throw new Error(`Model file not found: ${modelPath}`);

    const run = (build: ServerBuild, program: string) =>
      this.#run(build, program, modelPath, threads, signal);
    // A Metal build is final: its failure goes to the caller, and the CPU build isn't tried.
    if (metal) return run('metal', metal);
    if (vulkan) {
      try {
        // The `await` keeps a failure inside this `try`; a bare `return` would hand the rejected
        // promise to the caller and skip the CPU build.
        return await run('vulkan', vulkan);
      } catch (error) {
        if (signal.aborted) throw error;
        debugLogger.warn('Vulkan backend failed, falling back to CPU', { error: (error as Error).message });
      }
    }
    if (!cpu) throw new Error('No CPU llama-server binary available');
    debugLogger.debug('Starting with CPU backend');
    await run('cpu', cpu);
  }

  async #run(build: ServerBuild, program: string, modelPath: string, threads: number, signal: AbortSignal) {
    const port = await findAvailablePort(...this.#machine.ports);
    // Nothing is awaited between this check and the assignment to `#server`: a stop during the
    // search for a port is seen here, and a later one finds a process to end.
    if (signal.aborted) throw new Error(DIED);
    const server = new LlamaProcess(modelPath, port, this.#pidFile);
    this.#server = server;
    const args = [
      '--model',
      modelPath,
      '--host',
      '127.0.0.1',
      '--port',
      `${port}`,
      '--threads',
      `${threads}`,
    ];
    // `--jinja` turns on the model's chat template, which `chat_template_kwargs` in a request
    // relies on. Builds other than the CPU's may move up to 99 layers to the graphics card.
    args.push('--jinja', ...(build === 'cpu' ? [] : ['--n-gpu-layers', '99']));
    try {
      await server.start(program, args, environmentFor(program, build, this.#machine));
    } catch (error) {
      // Awaited before the error goes on, so that the CPU build doesn't start beside a Vulkan
      // process that is still ending.
      await this.#endServer();
      throw error;
    }
    this.activeBackend = build;
    this.#awaitIdleness();
    const model = basename(modelPath);
    debugLogger.info('llama-server started successfully', { port, model, backend: build });
  }

  async #endServer(): Promise<void> {
    clearTimeout(this.#idleTimer);
    const server = this.#server;
    if (!server || server.isOver) return;
    debugLogger.debug('Stopping llama-server');
    await server.end();
    // During the wait a start may have put its own process here, which must stay.
    if (this.#server !== server) return;
    this.#server = undefined;
    this.activeBackend = null;
  }

  #awaitIdleness(): void {
    clearTimeout(this.#idleTimer);
    // Of two overlapping requests, the first to finish finds a count of 1 and sets no timer; the
    // second finds 0 and starts the five minutes.
    if (this.#openRequests > 0 || !this.#server || this.#server.isOver) return;
    this.#idleTimer = setTimeout(() => {
      const model = this.#server && basename(this.#server.modelPath);
      const details = { timeoutMs: IDLE_TIMEOUT_MS, model };
      debugLogger.info('llama-server idle timeout reached, stopping to free VRAM', details);
      void this.#endServer();
    }, IDLE_TIMEOUT_MS);
  }
}
