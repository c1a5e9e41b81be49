/*
 * Runs the download helpers against a real HTTP server on the loopback address, so that broken
 * sockets and Range headers are genuine, while the long waits are faked. A test fills `answers`
 * with a reply for each request it expects; the server plays them in order and records the
 * requests. What a download did is then read from the Range headers, the files left in the test's
 * folder, and the errors or log calls.
 */
import { randomBytes } from 'node:crypto';
import dns from 'node:dns';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { debugLogger } from './debugLogger.ts';
import {
  checkDiskSpace,
  cleanupStaleDownloads,
  createDownloadSignal,
  downloadFile,
  fetchJson,
  STALL_TIMEOUT_MS,
  validateFileSize,
} from './downloadUtils.ts';

/**
 * Random content makes a piece that lands at the wrong offset show up in the comparison; a uniform
 * fill would hide it.
 */
const FILE = randomBytes(100_000);

type Answer = (response: ServerResponse, request: IncomingMessage) => void;
let answers: Answer[];
let requests: IncomingMessage[];
let folder: string;
let target: string;
let address: string;

const server = createServer((request, response) => {
  requests.push(request);
  answers.shift()?.(response, request);
});

// Only `setTimeout` and `clearTimeout` are faked. `setImmediate` stays real, because `skipPauses`
// and `onDisk` use it to let sockets and files make progress.
beforeEach(async () => {
  // The pauses between attempts and the limit for a silent line pass as fast as a test says.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  answers = [];
  requests = [];
  folder = temporaryFolder();
  target = join(folder, 'model.onnx');
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/model.onnx`;
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  server.closeAllConnections();
  server.close();
});

const asked = () => requests.map((request) => request.headers.range);

/** Lets the pause after each failed attempt pass at once. */
function skipPauses() {
  // The warning comes just before the loop sets the timer for its pause, so advancing the clock
  // right here would find nothing to fire. `setImmediate` runs once that timer exists. The message
  // must match the one in `downloadFile`.
  const warn = vi.spyOn(debugLogger, 'warn').mockImplementation((message) => {
    if (message === 'Download attempt failed') setImmediate(() => vi.advanceTimersToNextTimer());
  });
  return warn;
}

/**
 * Bytes still on their way may be lost when the line breaks, so without this wait the next Range
 * header would vary from run to run. A file that doesn't exist yet counts as 0 bytes.
 */
async function onDisk(size: number) {
  while ((statSync(`${target}.tmp`, { throwIfNoEntry: false })?.size ?? 0) < size) {
    await new Promise((next) => setImmediate(next));
  }
}

/** Answers as an honest server does, but sends nothing beyond `end`; then something may happen to the line. */
const sendUpTo =
  (end: number, then: (response: ServerResponse) => void = () => {}): Answer =>
  async (response, request) => {
    const start = Number(/\d+/.exec(request.headers.range ?? '0'));
    // The length promises everything up to the end of the file even if `end` comes sooner: from
    // 40,000 on it is 60,000 bytes.
    response.writeHead(start ? 206 : 200, {
      'content-length': FILE.length - start,
      ...(start && { 'content-range': `bytes ${start}-${FILE.length - 1}/${FILE.length}` }),
    });
    response.write(FILE.subarray(start, end));
    // After the last byte the download may rename the temporary file at any moment, and the wait
    // might never end.
    if (end < FILE.length) await onDisk(end);
    then(response);
  };

test('a line that stalls, breaks off and ends early still brings the whole file', async () => {
  const warn = skipPauses();
  // Each attempt goes on from what the one before left: the stall timer fires at 40,000 bytes, the
  // socket breaks at 60,000, and the third answer stops at 70,000. The default of three retries
  // just allows the fourth.
  answers = [
    sendUpTo(40_000, () => vi.advanceTimersByTime(STALL_TIMEOUT_MS)),
    sendUpTo(60_000, (response) => response.destroy()),
    (response) => {
      // No length is declared, so this answer ends properly as far as HTTP goes; only the total
      // after the slash shows that 30,000 bytes are missing.
      response.writeHead(206, { 'content-range': 'bytes 60000-99999/100000' });
      response.end(FILE.subarray(60_000, 70_000));
    },
    sendUpTo(FILE.length),
  ];
  const onProgress = vi.fn();
  await downloadFile(address, target, { onProgress });

  expect(readFileSync(target)).toEqual(FILE);
  expect(readdirSync(folder)).toEqual(['model.onnx']);
  expect(asked()).toEqual([undefined, 'bytes=40000-', 'bytes=60000-', 'bytes=70000-']);
  expect(warn.mock.calls.map(([, context]) => (context as { code: string }).code)).toEqual([
    'ETIMEDOUT',
    'ECONNRESET',
    'ERR_DOWNLOAD_INCOMPLETE',
  ]);
  expect(onProgress).toHaveBeenLastCalledWith(FILE.length, FILE.length);
});

test('a line that stays bad fails after four attempts, and the next call goes on from there', async () => {
  skipPauses();
  const breakOff: Answer = (response) => response.destroy();
  answers = [sendUpTo(40_000, (response) => response.destroy()), breakOff, breakOff, breakOff];
  await expect(downloadFile(address, target)).rejects.toMatchObject({ code: 'ECONNRESET' });
  expect(requests).toHaveLength(4);

  // The failed call kept its temporary file, because a reset counts as a network failure.
  answers = [sendUpTo(FILE.length)];
  await downloadFile(address, target);
  expect(asked().at(-1)).toBe('bytes=40000-');
  expect(readFileSync(target)).toEqual(FILE);
});

test('a host that refuses at all its addresses is asked again, and named', async () => {
  skipPauses();
  const { port } = new URL(address);
  server.close();
  const addresses = [
    { address: '127.0.0.1', family: 4 },
    { address: '127.0.0.2', family: 4 },
  ];
  type Done = (error: null, found: object[]) => void;
  const find = (_host: string, _options: object, done: Done) => done(null, addresses);
  const lookup = vi.spyOn(dns, 'lookup').mockImplementation(find as never);
  await expect(downloadFile(`http://hub.example:${port}/`, target)).rejects.toThrow(
    `connect ECONNREFUSED 127.0.0.1:${port}, connect ECONNREFUSED 127.0.0.2:${port}`,
  );
  // No request reaches the closed server, so the lookups count the attempts.
  expect(lookup).toHaveBeenCalledTimes(4);
});

// `partial` is how many bytes an earlier run left. A 200 answer overwrites them, a fitting 206 is
// appended. After a 206 with the wrong start the whole file is requested within the same attempt,
// so there is no pause to skip.
test.each<[what: string, partial: number, answers: Answer[], asked: Array<string | undefined>]>([
  ['goes on where an earlier run stopped', 500, [sendUpTo(FILE.length)], ['bytes=500-']],
  ['starts again when the server ignores the range', 500, [(response) => response.end(FILE)], ['bytes=500-']],
  [
    'starts again when the server sends another part than asked for',
    500,
    [
      (response) => {
        response.writeHead(206, { 'content-range': 'bytes 0-99999/100000' });
        response.end(FILE);
      },
      sendUpTo(FILE.length),
    ],
    ['bytes=500-', undefined],
  ],
  [
    'follows redirects',
    500,
    [(response) => response.writeHead(302, { location: '/elsewhere' }).end(), sendUpTo(FILE.length)],
    ['bytes=500-', 'bytes=500-'],
  ],
])('%s', async (_what, partial, given, expectedRanges) => {
  writeFileSync(`${target}.tmp`, FILE.subarray(0, partial));
  answers = given;
  await downloadFile(address, target);
  expect(readFileSync(target)).toEqual(FILE);
  expect(asked()).toEqual(expectedRanges);
});

// Unpacking would make the size on disk differ from the server's offsets, and that size is where a
// download resumes.
test('keeps a packed file as it comes', async () => {
  const packed = gzipSync(FILE);
  answers = [(response) => response.writeHead(200, { 'content-encoding': 'gzip' }).end(packed)];
  await downloadFile(address, target);
  expect(readFileSync(target)).toEqual(packed);
});

// `left` names the files that remain. 404 and 416 remove the partial file, so the next call starts
// from zero; 503 and the web page keep it. None is retried, since an HTTP failure carries no code
// and the web page's code isn't a retryable one.
test.each([
  [404, 'HTTP 404', []],
  [416, 'HTTP 416', []],
  [503, 'HTTP 503', ['model.onnx.tmp']],
  [200, 'The network answers with a web page of its own: it may want you to log in', ['model.onnx.tmp']],
])('an answer of %i ends the download at once: %s', async (statusCode, message, left) => {
  writeFileSync(`${target}.tmp`, FILE.subarray(0, 500));
  answers = [(response) => response.writeHead(statusCode, { 'content-type': 'text/html' }).end('<html>')];
  const marks = statusCode === 200 ? {} : { isHttpError: true, statusCode };
  await expect(downloadFile(address, target)).rejects.toMatchObject({ message, ...marks });
  expect(requests).toHaveLength(1);
  expect(readdirSync(folder)).toEqual(left);
  // The page is recognised before the temporary file is opened, so none of it gets mixed in.
  for (const name of left) expect(readFileSync(join(folder, name))).toEqual(FILE.subarray(0, 500));
});

test('a cancelled download stops the line and leaves nothing behind', async () => {
  const { signal, abort } = createDownloadSignal();
  let closed = false;
  answers = [
    sendUpTo(40_000, (response) => {
      response.once('close', () => {
        closed = true;
      });
      abort();
    }),
  ];
  await expect(downloadFile(address, target, { signal })).rejects.toMatchObject({
    message: 'Download cancelled',
    isAbort: true,
  });
  expect(existsSync(`${target}.tmp`)).toBe(false);
  // The server may hear of the closed connection a little later than the client.
  await vi.waitUntil(() => closed);
  // The signal stays aborted, so this call fails before it sends a request.
  await expect(downloadFile(address, target, { signal })).rejects.toMatchObject({ isAbort: true });
  expect(requests).toHaveLength(1);
});

test('reads JSON, and fails on any status but success', async () => {
  answers = [(response) => response.end('{"tag":"b1"}'), (response) => response.writeHead(403).end('{}')];
  expect(await fetchJson(address, { headers: { accept: 'text/json' } })).toEqual({ tag: 'b1' });
  expect(requests[0]?.headers).toMatchObject({ 'user-agent': 'Vorlen/1.0', accept: 'text/json' });
  await expect(fetchJson(address)).rejects.toMatchObject({
    message: `HTTP 403 fetching ${address}`,
    isHttpError: true,
    statusCode: 403,
  });
});

// A tenth less than expected is allowed: 2,400,000 bytes pass the limit of 2,340,000 but not that
// of 2,700,000. The message rounds to whole megabytes, 2.4 to 2 and 2.7 to 3.
test('deletes a file that is too small', async () => {
  writeFileSync(target, Buffer.alloc(2_400_000));
  expect(await validateFileSize(target, 2_600_000)).toBe(2_400_000);
  await expect(validateFileSize(target, 3_000_000)).rejects.toMatchObject({
    message: 'Download appears corrupted: file is 2MB, expected at least 3MB',
    code: 'ERR_FILE_TOO_SMALL',
  });
  expect(existsSync(target)).toBe(false);
});

test('removes leftovers of yesterday, and nothing else', async () => {
  const leave = (name: string, hoursAgo: number) => {
    const time = new Date(Date.now() - hoursAgo * 3_600_000);
    if (name.endsWith('/')) mkdirSync(join(folder, name, 'inner'), { recursive: true });
    else writeFileSync(join(folder, name), '');
    // Comes last, since creating the content sets the time anew.
    utimesSync(join(folder, name), time, time);
  };
  leave('old.gguf.tmp', 25);
  leave('new.gguf.tmp', 1);
  leave('old.gguf', 25);
  leave('temp-extract-1/', 30);
  await cleanupStaleDownloads(folder);
  expect(readdirSync(folder).sort()).toEqual(['new.gguf.tmp', 'old.gguf']);
  await cleanupStaleDownloads(join(folder, 'missing'));
});

test('knows the free space, and takes a missing folder for unlimited', async () => {
  expect(await checkDiskSpace(folder, 1)).toMatchObject({ ok: true });
  expect(await checkDiskSpace(folder, Number.MAX_SAFE_INTEGER)).toMatchObject({ ok: false });
  expect(await checkDiskSpace(join(folder, 'missing'), Number.MAX_SAFE_INTEGER)).toEqual({
    ok: true,
    availableBytes: Number.POSITIVE_INFINITY,
  });
});
