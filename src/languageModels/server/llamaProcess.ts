import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { totalmem } from 'node:os';
import { dirname } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { answerTo } from '../../base/httpGet.ts';
import { gracefulStopProcess } from '../../base/processUtils.ts';
import type { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { getSafeTempDir } from '../../base/tempFolder.ts';
import { webClient } from '../../base/webClient.ts';
import type { Machine, ServerBuild } from './llamaPrograms.ts';

const STARTUP_TIMEOUT_MS = 60_000;
const STARTUP_POLL_INTERVAL_MS = 500;
const HEALTH_CHECK_INTERVAL_MS = 5000;
const HEALTH_CHECK_TIMEOUT_MS = 2000;
const HEALTH_CHECK_FAILURE_THRESHOLD = 3;
const COMPLETION_TIMEOUT_MS = 300_000;
/** How much of the program's complaints an error quotes. */
const OUTPUT_TAIL = 800;

export const DIED = 'llama-server process died during startup';
const OUT_OF_MEMORY =
  ' — the process was killed by the OS, likely due to insufficient memory. Try a smaller/more quantized model, or reduce the context size.';

const TIMED_OUT = new Error('llama-server request timed out');

/**
 * Of a question with its answer, in tokens: an hour of talk, which every listed model can take. Many keep 150 kB for
 * each, so a small machine gives them less: a third of its memory.
 */
const CONTEXT_SIZE = Math.min(32_768, 2048 * Math.ceil(totalmem() / 2 ** 30));

/** The program finds the libraries beside it and the graphics card that was chosen, and leaves memory to others. */
export function environmentFor(
  program: string,
  build: ServerBuild,
  { env, platform }: Machine,
): NodeJS.ProcessEnv {
  const variable =
    platform === 'win32' ? 'PATH' : platform === 'darwin' ? 'DYLD_LIBRARY_PATH' : 'LD_LIBRARY_PATH';
  const folders = [dirname(program), env[variable]].filter(Boolean);
  const card = env.INTELLIGENCE_GPU_INDEX;
  return {
    // It would keep a copy of every question, up to 8 GB.
    LLAMA_ARG_CACHE_RAM: '0',
    // It would reserve what the model's longest text takes, or most of the machine's memory. On a card it has its own.
    ...(build !== 'vulkan' && { LLAMA_ARG_CTX_SIZE: `${CONTEXT_SIZE}` }),
    ...env,
    [variable]: folders.join(platform === 'win32' ? ';' : ':'),
    ...(card && { CUDA_VISIBLE_DEVICES: card }),
  };
}

/** One run of the server's program, with one model. */
export class LlamaProcess {
  readonly modelPath: string;
  readonly port: number;
  /** It answers. */
  ready = false;
  /** Without it the program would answer every website that is open in the person's browser. */
  readonly #key = randomUUID();
  readonly #pidFile: SidecarPidFile;
  #child?: ChildProcess;
  /** Fired when it ends or has to, for all that wait for something of it. */
  readonly #end = new AbortController();
  #isOver = false;
  #complaints = '';

  constructor(modelPath: string, port: number, pidFile: SidecarPidFile) {
    this.modelPath = modelPath;
    this.port = port;
    this.#pidFile = pidFile;
  }

  /** It has ended by itself, or `end` is done. */
  get isOver(): boolean {
    return this.#isOver;
  }

  /** Done when it answers. Where it fails, the program may still run. */
  async start(program: string, args: string[], env: NodeJS.ProcessEnv): Promise<void> {
    debugLogger.debug('Spawning llama-server', { binary: program, port: this.port, args });
    const startedAt = performance.now();
    try {
      await once(this.#spawn(program, args, env), 'spawn');
    } catch (reason) {
      const error = (reason as Error).message;
      debugLogger.error('llama-server process error', { error });
      this.#leave();
      throw new Error(`Failed to spawn llama-server: ${error}`);
    }
    const startupTimeMs = () => Math.round(performance.now() - startedAt);
    for (let pollCount = 1; ; pollCount++) {
      // Not at once: where another server has just taken the port, that would answer until this one has given up.
      await this.#pause(STARTUP_POLL_INTERVAL_MS);
      this.ready = (await this.checkHealth()) && !this.#end.signal.aborted;
      if (this.ready) {
        debugLogger.debug('llama-server ready', { startupTimeMs: startupTimeMs(), pollCount });
        this.#watch();
        return;
      }
      if (this.#end.signal.aborted) throw new Error(this.#describeDeath());
      if (startupTimeMs() >= STARTUP_TIMEOUT_MS) {
        throw new Error(`llama-server failed to start within ${STARTUP_TIMEOUT_MS}ms`);
      }
    }
  }

  /** Whoever waits for an answer learns it at once. Done when the program has ended. */
  async end(): Promise<void> {
    this.#giveUp();
    await gracefulStopProcess(this.#child);
    this.#leave();
  }

  async checkHealth(): Promise<boolean> {
    const answer = await this.#ask('/health', HEALTH_CHECK_TIMEOUT_MS).catch(() => undefined);
    return answer?.status === 200;
  }

  /** Gives what the model says to a request of its chat interface. */
  async complete(request: object): Promise<string> {
    const startedAt = performance.now();
    const { status, body } = await this.#ask(
      '/v1/chat/completions',
      COMPLETION_TIMEOUT_MS,
      JSON.stringify(request),
    ).catch(async (error: Error) => {
      // A killed program closes its lines at once, but takes its time to end.
      this.ready &&= await this.checkHealth();
      throw error === TIMED_OUT ? error : new Error(`llama-server request failed: ${error.message}`);
    });
    const elapsed = Math.round(performance.now() - startedAt);
    debugLogger.debug('llama-server inference completed', { statusCode: status, elapsed });
    if (status !== 200) throw new Error(`llama-server returned status ${status}: ${body}`);
    try {
      const { content, reasoning_content } = JSON.parse(body).choices[0].message;
      return (content || reasoning_content || '').trim();
    } catch (error) {
      throw new Error(`Failed to parse llama-server response: ${(error as Error).message}`);
    }
  }

  #spawn(program: string, args: string[], env: NodeJS.ProcessEnv): ChildProcess {
    const child = spawn(program, args, {
      cwd: getSafeTempDir(),
      detached: process.platform !== 'win32',
      env: { ...env, LLAMA_API_KEY: this.#key },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    this.#child = child;
    this.#pidFile.write('llama', child.pid);
    child.stdout.on('data', (data) => debugLogger.logProcessOutput('llama-server', 'stdout', data));
    child.stderr.setEncoding('utf8').on('data', (data: string) => {
      debugLogger.logProcessOutput('llama-server', 'stderr', data);
      this.#complaints = (this.#complaints + data).slice(-2 * OUTPUT_TAIL);
    });
    child.once('close', (code, signal) => {
      debugLogger.debug('llama-server process exited', { code, signal });
      this.#giveUp();
      this.#leave();
    });
    return child;
  }

  #giveUp(): void {
    this.ready = false;
    this.#end.abort();
  }

  /** Once: one that was killed may close only when the next one runs, whose number the file then has. */
  #leave(): void {
    if (!this.#isOver) this.#pidFile.clear('llama');
    this.#isOver = true;
  }

  /** One that no longer answers stays until the next start, which replaces it. */
  #watch(): void {
    let consecutiveFailures = 0;
    const timer = setInterval(async () => {
      consecutiveFailures = (await this.checkHealth()) ? 0 : consecutiveFailures + 1;
      if (consecutiveFailures < HEALTH_CHECK_FAILURE_THRESHOLD || this.#end.signal.aborted) return;
      debugLogger.warn('llama-server health check failed', { consecutiveFailures });
      this.ready = false;
    }, HEALTH_CHECK_INTERVAL_MS);
    this.#end.signal.addEventListener('abort', () => clearInterval(timer));
  }

  async #pause(ms: number): Promise<void> {
    await pause(ms, undefined, { signal: this.#end.signal }).catch(() => {});
  }

  #describeDeath(): string {
    const { signalCode = null, exitCode = null } = this.#child ?? {};
    const how = signalCode
      ? ` (signal: ${signalCode})`
      : exitCode === null
        ? ''
        : ` (exit code: ${exitCode})`;
    const complaints = this.#complaints.trim().slice(-OUTPUT_TAIL);
    return [
      `${DIED}${how}${signalCode === 'SIGKILL' ? OUT_OF_MEMORY : ''}`,
      ...(complaints ? [`Process output: ${complaints}`] : []),
    ].join('\n');
  }

  async #ask(path: string, silenceLimitMs: number, sent = '') {
    const url = new URL(path, `http://127.0.0.1:${this.port}`);
    const { request } = await webClient(url);
    const asked = request(url, {
      method: sent ? 'POST' : 'GET',
      headers: {
        authorization: `Bearer ${this.#key}`,
        ...(sent && { 'content-type': 'application/json', 'content-length': Buffer.byteLength(sent) }),
      },
      agent: false, // the server closes lines that rest
      signal: this.#end.signal,
    });
    asked.setTimeout(silenceLimitMs, () => asked.destroy(TIMED_OUT));
    asked.end(sent);
    const answer = await answerTo(asked);
    return { status: answer.statusCode, body: await text(answer) };
  }
}
