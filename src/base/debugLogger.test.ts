/*
 * Checks how the logger picks its level, what it writes to its file and when that file comes into
 * being. Loggers here get their own arguments and environment instead of those of the process, and
 * a new temporary folder for each test. The environment is kept by reference, so a test can change
 * it later and let `attach` or `refreshLogLevel` read it again. File contents are compared through
 * `written`, which drops the start lines and the times.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { DebugLogger, resolveLogLevel } from './debugLogger.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(() => {
  vi.restoreAllMocks();
});

/**
 * With an empty `env` the level is debug, and as the application is ready, `attach` opens the file
 * at once. `written` expects the start lines to end with `resourcesPath`, which holds while `env`
 * leaves VORLEN_ENV unset.
 */
function startedLogger(env: NodeJS.ProcessEnv = {}) {
  const logger = new DebugLogger([], env);
  logger.attach({ isReady: true, version: '1.0.0', getFolder: () => folder });
  return logger;
}

/** What the run's file holds after the lines about the start, without the times. */
const written = (logger: DebugLogger) =>
  readFileSync(logger.getLogPath() ?? '', 'utf8')
    .replace(/^[\s\S]*"resourcesPath": .*\n}\n/, '')
    .replaceAll(/^\[\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z\] /gm, '');

// An option without a value or with an unknown one, like 'loud', falls back to the variables.
// 'verbose' is set but unknown, so LOG_LEVEL is not asked and debug applies; an empty variable
// counts as unset and LOG_LEVEL speaks. 'constructor' would be found on any object if inherited
// names counted.
test.each<[args: string[], env: NodeJS.ProcessEnv, level: string]>([
  [[], {}, 'debug'],
  [['--log-level'], { LOG_LEVEL: 'info' }, 'info'],
  [['--log-level', 'WARN'], { HALVORA_LOG_LEVEL: 'trace' }, 'warn'],
  [['--log-level=error'], {}, 'error'],
  [['--log-level', 'loud'], { HALVORA_LOG_LEVEL: 'fatal' }, 'fatal'],
  [[], { HALVORA_LOG_LEVEL: 'verbose', LOG_LEVEL: 'warn' }, 'debug'],
  [[], { HALVORA_LOG_LEVEL: '', LOG_LEVEL: 'warn' }, 'warn'],
  [[], { LOG_LEVEL: 'constructor' }, 'debug'],
])('%j with %j logs from %s on', (args, env, level) => {
  expect(resolveLogLevel(args, env)).toBe(level);
});

test('the file holds a line for every entry, tags first, context last', () => {
  const logger = startedLogger();
  const cycle: Record<string, unknown> = {};
  // Can't be turned into JSON, so the line falls back to the plain text of the object.
  cycle.self = cycle;
  logger.info('plain');
  logger.warn('text', 'as it is', 'window', 'tray');
  logger.debug('values', { a: [1] }, 'stt');
  // Null is written out; only an undefined context is left off.
  logger.error('broken', null);
  logger.debug('cycle', cycle);
  // An unknown level becomes info, and a missing source becomes 'renderer'. The next entry is no
  // object and leaves no line at all.
  logger.logEntry({ message: 'from a page', level: 'LOUD' });
  logger.logEntry('nonsense');
  logger.log('several', 1, { b: 2 });
  expect(written(logger)).toBe(`[INFO] plain
[WARN][window][tray] text as it is
[DEBUG][stt] values {
  "a": [
    1
  ]
}
[ERROR] ERROR: broken null
[DEBUG] cycle [object Object]
[INFO][renderer] from a page
[DEBUG] several 1 {
  "b": 2
}
`);
});

test('errors are written out, also deep inside a context', () => {
  const logger = startedLogger();
  const cause = new Error('locked');
  // Of these, `code` and `path` are the ones JSON would find by itself. Name, message, stack and
  // cause are not enumerable own properties and have to be picked out by name.
  const error = Object.assign(new TypeError('no such key', { cause }), { code: 'ENOKEY', path: '/x' });
  logger.warn('failed', { attempts: [error] });
  const [, json = ''] = written(logger).split('failed ');
  expect(JSON.parse(json)).toEqual({
    attempts: [
      {
        name: 'TypeError',
        message: 'no such key',
        code: 'ENOKEY',
        path: '/x',
        stack: error.stack,
        cause: { name: 'Error', message: 'locked', stack: cause.stack },
      },
    ],
  });
});

test('lines below the level reach neither console nor file', () => {
  const print = vi.spyOn(console, 'log');
  const logger = startedLogger({ LOG_LEVEL: 'warn' });
  logger.info('quiet');
  expect(print).not.toHaveBeenCalled();
  // Not even the `logs` folder exists, because the level is checked before it is made.
  expect(readdirSync(folder)).toEqual([]);
});

test('a file opens when the level becomes debug, and stays open when it is left', () => {
  const env: NodeJS.ProcessEnv = { HALVORA_LOG_LEVEL: 'info' };
  const logger = startedLogger(env);
  // Goes to the console alone, as there is no file yet, so it is missing from the result below.
  logger.info('before');
  env.HALVORA_LOG_LEVEL = 'debug';
  logger.refreshLogLevel();
  env.HALVORA_LOG_LEVEL = 'info';
  // Back at info, the file stays open: 'dropped' is below the level, 'after' still arrives.
  logger.refreshLogLevel();
  logger.debug('dropped');
  logger.info('after');
  expect(written(logger)).toBe('[INFO] after\n');
});

test('the level of the settings file counts from the first line', () => {
  const env: NodeJS.ProcessEnv = {};
  const logger = new DebugLogger([], env);
  // The constructor had already settled on debug. `attach` must work out the level anew before it
  // thinks of a file, or one would be opened here.
  env.HALVORA_LOG_LEVEL = 'info';
  logger.attach({ isReady: true, version: '1.0.0', getFolder: () => folder });
  logger.info('first');
  expect(readdirSync(folder)).toEqual([]);
});

test('the file waits until the desktop is ready', () => {
  const logger = new DebugLogger([], {});
  logger.attach({ isReady: false, version: '1.0.0', getFolder: () => folder });
  logger.info('early');
  // The path is set when the file is opened, so undefined shows that no attempt was made. The line
  // itself went to the console.
  expect(logger.getLogPath()).toBeUndefined();
});

test('looks closely at programs and recordings while debugging', () => {
  const logger = startedLogger();
  logger.ensureFileLogging();
  // Spied on after the file is open, since opening it logs through `debug` as well and would add a
  // call.
  const debug = vi.spyOn(logger, 'debug');
  // Output that is empty once trimmed makes no line.
  logger.logProcessOutput('ffmpeg', 'stderr', Buffer.from(' \n'));
  expect(debug).not.toHaveBeenCalled();

  logger.logAudioData('after stop', new Uint8Array([82, 73, 0]));
  logger.logAudioData('after stop', null);
  // Needs a system with an executable `/bin/sh`.
  logger.logFFmpegDebug('lookup', '/bin/sh', { tries: 2 });
  logger.logProcessStart('ffmpeg', ['-i'], { cwd: '/', env: { PATH: '/bin', SECRET: 'x' } });
  // Four contexts for four calls. The bytes 82, 73 and 0 appear in hexadecimal as 52 49 00, and
  // missing audio still gets its entry. Of the program's environment the start of PATH is kept,
  // while SECRET must not reach the log.
  expect(debug.mock.calls.map(([, context]) => context)).toEqual([
    {
      context: 'after stop',
      type: 'unknown',
      size: 0,
      constructor: 'Uint8Array',
      byteLength: 3,
      firstBytes: '52 49 00',
    },
    { context: 'after stop', type: 'unknown', size: 0, constructor: 'unknown' },
    expect.objectContaining({
      exists: true,
      tries: 2,
      dirReadable: true,
      fileInfo: expect.objectContaining({ isExecutable: true, executableCheckSkipped: false }),
      pathChecks: expect.arrayContaining([{ path: '/bin/sh', exists: true, normalized: '/bin/sh' }]),
    }),
    { command: 'ffmpeg', args: ['-i'], cwd: '/', env: { PATH_preview: '/bin...' } },
  ]);
});
