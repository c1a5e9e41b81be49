import { closeSync, mkdirSync, openSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import {
  describeAudio,
  describeFfmpeg,
  describeProcessStart,
  type ProcessSettings,
} from './logDiagnostics.ts';
import { plainText, toLogText } from './logText.ts';

const LOG_LEVELS = { trace: 10, debug: 20, info: 30, warn: 40, error: 50, fatal: 60 } as const;
export type LogLevel = keyof typeof LOG_LEVELS;

/** What the log must know of the application. */
interface LoggedApp {
  readonly isReady: boolean;
  readonly version: string;
  getFolder(name: 'userData' | 'app' | 'resources'): string;
}

/** What a page sends; nothing in it can be taken for granted. */
interface LogEntry {
  level?: unknown;
  message?: unknown;
  meta?: unknown;
  scope?: unknown;
  source?: unknown;
}

const asLevel = (text: unknown): LogLevel | undefined => {
  const name = String(text ?? '').toLowerCase();
  return Object.hasOwn(LOG_LEVELS, name) ? (name as LogLevel) : undefined;
};

function levelOption(args: string[]): string | undefined {
  for (const [index, arg] of args.entries()) {
    if (arg === '--log-level' && args[index + 1]) return args[index + 1];
    if (arg.startsWith('--log-level=')) return arg.split('=')[1];
  }
  return undefined;
}

/** The command line wins; a variable that is set to no level doesn't let the next one speak. */
export function resolveLogLevel(args: string[], env: NodeJS.ProcessEnv): LogLevel {
  return asLevel(levelOption(args)) ?? asLevel(env.HALVORA_LOG_LEVEL || env.LOG_LEVEL) ?? 'debug';
}

/**
 * The log of the main process: every line goes to the console, and from level debug on to a file of its own
 * for this run. The file is written at once, line by line, so that it is whole when the process dies.
 */
export class DebugLogger {
  #app?: LoggedApp;
  #file?: number;
  /** Until opening it failed, or it was closed. */
  #wantsFile = true;
  #path?: string;
  #level: LogLevel;
  readonly #args: string[];
  readonly #env: NodeJS.ProcessEnv;

  constructor(args = process.argv, env = process.env) {
    this.#args = args;
    this.#env = env;
    this.#level = resolveLogLevel(args, env);
  }

  /**
   * Tells where the log files belong, once the settings file has been read, which may name the level. Without an
   * application, as in a worker, there is only the console.
   */
  attach(app: LoggedApp): void {
    this.#app = app;
    this.refreshLogLevel();
  }

  trace(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('trace', message, context, scope, source);
  }
  debug(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('debug', message, context, scope, source);
  }
  info(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('info', message, context, scope, source);
  }
  warn(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('warn', message, context, scope, source);
  }
  error(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('error', `ERROR: ${message}`, context, scope, source);
  }
  fatal(message: string, context?: unknown, scope?: string, source?: string): void {
    this.#write('fatal', `FATAL: ${message}`, context, scope, source);
  }

  log(...values: unknown[]): void {
    this.#write(
      'debug',
      values.map((value) => (isObject(value) ? toLogText(value) : plainText(value))).join(' '),
    );
  }

  logReasoning(stage: string, details: unknown): void {
    this.debug(stage, details, 'reasoning');
  }

  logSTTPipeline(stage: string, details: unknown): void {
    this.debug(`STT Pipeline - ${stage}`, details, 'stt');
  }

  logProcessOutput(processName: string, kind: string, data: unknown): void {
    const text = String(data).trim();
    if (text) this.debug(`${processName} ${kind}`, text, 'process');
  }

  // These look closer than a line is worth that nobody will read.
  logProcessStart(command: string, args: string[], options: ProcessSettings = {}): void {
    if (this.isEnabled())
      this.debug('Starting process', describeProcessStart(command, args, options), 'process');
  }
  logAudioData(label: string, audio: unknown): void {
    if (this.isEnabled()) this.debug('Audio Data Debug', describeAudio(label, audio), 'audio');
  }
  logFFmpegDebug(label: string, ffmpegPath?: string, extra: object = {}): void {
    if (this.isEnabled())
      this.debug(`FFmpeg Debug - ${label}`, describeFfmpeg(label, ffmpegPath, extra), 'ffmpeg');
  }

  logEntry(entry: unknown): void {
    if (!isObject(entry)) return;
    const { level, message, meta, scope, source } = entry as LogEntry;
    this.#write(
      asLevel(level) ?? 'info',
      plainText(message ?? ''),
      meta,
      scope ? plainText(scope) : undefined,
      plainText(source || 'renderer'),
    );
  }

  getLevel(): LogLevel {
    return this.#level;
  }

  /** Of this run's file; it stays after the file was closed. */
  getLogPath(): string | undefined {
    return this.#path;
  }

  /** Whether lines of level debug are written. */
  isEnabled(): boolean {
    return LOG_LEVELS[this.#level] <= LOG_LEVELS.debug;
  }

  /** Leaving debug keeps an open file: the lines of the new level go on in it. */
  refreshLogLevel(): void {
    this.#level = resolveLogLevel(this.#args, this.#env);
    this.ensureFileLogging();
  }

  ensureFileLogging(): void {
    if (this.#file !== undefined || !this.#wantsFile || !this.isEnabled() || !this.#app?.isReady) return;
    const app = this.#app;
    try {
      const folder = join(app.getFolder('userData'), 'logs');
      mkdirSync(folder, { recursive: true });
      this.#path = join(folder, `debug-${new Date().toISOString().replaceAll(/[:.]/g, '-')}.log`);
      this.#file = openSync(this.#path, 'a');
    } catch (error) {
      this.#wantsFile = false;
      console.error('Failed to initialize debug logging:', error);
      return;
    }
    this.debug('Debug logging enabled', { logFile: this.#path });
    this.info('System Info', {
      platform: process.platform,
      runtimeVersion: process.version,
      shellVersion: app.version,
      appPath: app.getFolder('app'),
      userDataPath: app.getFolder('userData'),
      resourcesPath: app.getFolder('resources'),
      environment: this.#env.VORLEN_ENV,
    });
  }

  close(): void {
    if (this.#file === undefined) return;
    this.log('📝 Debug logger closing');
    closeSync(this.#file);
    this.#file = undefined;
    this.#wantsFile = false;
  }

  #write(level: LogLevel, message: string, context?: unknown, scope?: string, source?: string): void {
    if (LOG_LEVELS[level] < LOG_LEVELS[this.#level]) return;
    this.ensureFileLogging();

    const tags = `[${level.toUpperCase()}]${scope ? `[${scope}]` : ''}${source ? `[${source}]` : ''}`;
    const line = `${tags} ${message}${context === undefined ? '' : ` ${toLogText(context)}`}`;
    const print =
      LOG_LEVELS[level] >= LOG_LEVELS.error ? console.error : level === 'warn' ? console.warn : console.log;
    print(line);

    if (this.#file === undefined) return;
    try {
      writeSync(this.#file, `[${new Date().toISOString()}] ${line}\n`);
    } catch {
      // A full disk must not stop a dictation.
    }
  }
}

const isObject = (value: unknown): value is object => typeof value === 'object' && value !== null;

/** The one logger of the process. */
export const debugLogger = new DebugLogger();
