/*
 * Runs the vector database as a child process on two neighbouring ports of this machine and keeps
 * track of whether it answers. A start looks for the ports, writes them into a configuration file,
 * spawns the program and polls it until it answers; only then are the port and the readiness set.
 * From there a timer asks again and again, and readiness follows the answers until the process
 * closes. A stop also holds back a start that hasn't spawned yet, and is final for the object.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { getCacheRoot } from '../../base/modelDirUtils.ts';
import { isPortAvailable } from '../../base/ports.ts';
import { gracefulStopProcess, isRunning, resolveBinaryPath } from '../../base/processUtils.ts';
import { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { webFetch } from '../../base/webClient.ts';

const FIRST_PORT = 6333;
/**
 * The last port tried as the first of a pair, so 6351 may be used as the second.
 */
const LAST_PORT = 6350;
const STARTUP_TIMEOUT_MS = 30_000;
const STARTUP_POLL_MS = 100;
const HEALTH_CHECK_MS = 5000;
/**
 * Shorter than the interval, so one check is over before the next begins. A hang right after a
 * check is noticed about 5 + 2 = 7 seconds later.
 */
const HEALTH_TIMEOUT_MS = 2000;
/** Of what it says when it can't start. */
const MOST_COMPLAINT = 200;

const PROGRAM = `qdrant-${process.platform}-${process.arch}${process.platform === 'win32' ? '.exe' : ''}`;

/** The vector database, a program beside us. It is started once, and not again when it ends. */
export class QdrantManager {
  readonly folder: string;
  readonly #pidFile: SidecarPidFile;
  readonly #findProgram: typeof resolveBinaryPath;
  /**
   * An abort can't be taken back: after stop(), start() throws, and a new object is needed.
   */
  readonly #stopped = new AbortController();
  #child?: ChildProcess;
  #port?: number;
  #isReady = false;

  constructor(
    userData: string,
    folder = join(getCacheRoot(), 'qdrant-data'),
    findProgram = resolveBinaryPath,
  ) {
    this.folder = folder;
    this.#pidFile = new SidecarPidFile(userData);
    this.#findProgram = findProgram;
  }

  isAvailable = (): boolean => this.#findProgram(PROGRAM) !== undefined;

  /** It answered when it was last asked. */
  isReady = (): boolean => this.#isReady;

  /** Known from the end of the start on. */
  getPort = (): number | undefined => this.#port;

  async start(): Promise<void> {
    const program = this.#findProgram(PROGRAM);
    if (!program) throw new Error('qdrant binary not found');
    const port = await findPortPair();
    const config = await this.#writeConfig(port);
    // A stop() during the waits above found no child to end. Without this line the program would
    // be started after it and stay. Nothing is awaited from here until the child is stored, so no
    // stop() can slip in between.
    this.#stopped.signal.throwIfAborted();
    const child = spawn(program, ['--config-path', config], {
      cwd: this.folder,
      env: { ...process.env, QDRANT__TELEMETRY_DISABLED: 'true' }, // it would report its use to its makers
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: process.platform !== 'win32', // what it starts ends with it
      windowsHide: true,
    });
    this.#child = child;
    this.#pidFile.write('qdrant', child.pid);
    child.once('close', () => {
      this.#isReady = false;
      this.#pidFile.clear('qdrant');
    });
    try {
      await untilAnswers(child, port);
    } catch (error) {
      await gracefulStopProcess(child);
      throw error;
    }
    this.#port = port;
    this.#isReady = true;
    this.#watch(child, port);
    debugLogger.info('qdrant started successfully', { port });
  }

  async stop(): Promise<void> {
    this.#stopped.abort();
    await gracefulStopProcess(this.#child);
  }

  async #writeConfig(port: number): Promise<string> {
    const path = join(this.folder, 'config.yaml');
    const lines = [
      'storage:',
      `  storage_path: ${join(this.folder, 'storage')}`,
      'service:',
      '  host: 127.0.0.1',
      `  http_port: ${port}`,
      `  grpc_port: ${port + 1}`,
    ];
    // The folder is also the child's working directory, so it must exist before the spawn.
    await mkdir(this.folder, { recursive: true });
    await writeFile(path, `${lines.join('\n')}\n`);
    return path;
  }

  /** Nobody waits for a database that hangs; after a busy moment it serves again. */
  #watch(child: ChildProcess, port: number): void {
    const timer = setInterval(async () => {
      const isHealthy = await answers(port);
      // The child may have ended while the answer was awaited, and a late one must not make it
      // ready again.
      if (!isRunning(child)) return;
      if (this.#isReady && !isHealthy) debugLogger.warn('qdrant health check failed');
      this.#isReady = isHealthy;
    }, HEALTH_CHECK_MS).unref();
    child.once('close', () => clearInterval(timer));
  }
}

/** It serves on two ports, and ends when either is taken. */
async function findPortPair(): Promise<number> {
  // With 6333 free and 6334 taken, both 6333 and 6334 fail as first port, and 6335 is tried next.
  for (let port = FIRST_PORT; port <= LAST_PORT; port++) {
    if ((await isPortAvailable(port)) && (await isPortAvailable(port + 1))) return port;
  }
  throw new Error(`No available ports in range ${FIRST_PORT}-${LAST_PORT}`);
}

async function answers(port: number): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(HEALTH_TIMEOUT_MS);
    await (await webFetch(`http://127.0.0.1:${port}/healthz`, { signal })).text();
    return true;
  } catch {
    return false;
  }
}

async function untilAnswers(child: ChildProcess, port: number): Promise<void> {
  let complaint = '';
  let end: string | undefined;
  // Both pipes have to be read, or the child would block once one is full.
  child.stdout?.on('data', (data) => debugLogger.logProcessOutput('qdrant', 'stdout', data));
  child.stderr?.on('data', (data) => {
    debugLogger.logProcessOutput('qdrant', 'stderr', data);
    complaint = `${complaint}${data}`.trimStart().slice(0, MOST_COMPLAINT);
  });
  child.on('error', (error) => debugLogger.error('qdrant process error', { error }));
  // Unlike exit, close comes after the pipes have ended, so the complaint is whole.
  child.once('close', (code) => {
    debugLogger.debug('qdrant process exited', { code });
    end = complaint.trim() || `exit code: ${code}`;
  });
  for (const start = performance.now(); performance.now() - start < STARTUP_TIMEOUT_MS; ) {
    await pause(STARTUP_POLL_MS);
    const isHealthy = await answers(port);
    // Looked at before the answer, which may have come from another program on that port.
    if (end) throw new Error(`qdrant process died during startup: ${end}`);
    if (isHealthy) return;
  }
  throw new Error(`qdrant failed to start within ${STARTUP_TIMEOUT_MS}ms`);
}
