/*
 * Drives the real client against a script that speaks the helper's protocol and misbehaves on
 * request. The tests follow its life: a start that succeeds, fails or runs out of time, encodes
 * sent one by one, and failures that end either one encode or the whole client. Each client is
 * noted when it is made, so that its process is stopped after the test.
 */
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { CorvenaAneEncoder } from './corvenaAneEncoder.ts';

/** The program takes the place of the model and its compute units tell it how to misbehave. */
const program = join(import.meta.dirname, '../../../test/fixtures/speech/aneEncoder.ts');
const clients: CorvenaAneEncoder[] = [];
function helper(computeUnits = 'cpu_ane', helperPath = process.execPath): CorvenaAneEncoder {
  const client = new CorvenaAneEncoder({ helperPath, modelPath: program, computeUnits }, () => {});
  clients.push(client);
  return client;
}
/**
 * Silent features of 64 channels, so mel(4) holds 256 floats.
 */
const mel = (numFrames: number) => ({ features: new Float32Array(64 * numFrames), numFrames });

afterEach(() => {
  // Real timers come back first, because stopping a helper sets a timer for the final SIGKILL.
  // Emptying the list keeps a later test from stopping the same clients again.
  vi.useRealTimers();
  for (const client of clients.splice(0)) client.stop();
});

test('encodes what waits one after another', async () => {
  const client = helper();
  await client.start();
  expect(client.windowFrames).toBe(400);
  // All three are asked for at once; the client queues them and sends the next when a reply has
  // come. The script answers one frame of 7 values for four mel frames, so 40 give 10 frames and
  // 70 values.
  const encodings = await Promise.all([
    client.encode(mel(40)),
    client.encode(mel(8)),
    client.encode(mel(400)),
  ]);
  expect(encodings.map(({ dim, frames }) => [dim, frames])).toEqual([
    [7, 10],
    [7, 2],
    [7, 100],
  ]);
  expect(encodings.map(({ data }) => data.length)).toEqual([70, 14, 700]);
  await expect(client.encode(mel(401))).rejects.toThrow(
    'chunk of 401 mel frames exceeds the fixed ANE window of 400',
  );
  await expect(client.encode(mel(0))).rejects.toThrow('numFrames must be positive');
});

test.each([
  ['magic', 'ANE encoder sent an unknown frame magic 0xdeadbeef'],
  ['id', 'ANE encoder replied to unknown request id 2'],
  ['crash after one', 'ANE encoder helper exited (code 3, signal null)'],
])('after a breach (%s) everything fails with the first reason', async (conduct, reason) => {
  const client = helper(conduct);
  await client.start();
  // The outcomes are settled rather than awaited together, because the helper that crashes after
  // one still serves the first. Only the last is certain to fail in all three cases.
  const outcomes = await Promise.allSettled([
    client.encode(mel(4)),
    client.encode(mel(4)),
    client.encode(mel(4)),
  ]);
  expect(outcomes.at(-1)).toMatchObject({ reason: { message: reason } });
  expect(client.isRunning).toBe(false);
  // The exit or stop that follows a breach doesn't replace the stored reason, so a later encode
  // reports the cause.
  await expect(client.encode(mel(4))).rejects.toThrow(reason);
});

test('a refusal fails one encode and the next one is served', async () => {
  const client = helper('refuse');
  await client.start();
  // A refusal is a proper reply: it rejects its own job, and the client goes on to send the next.
  const [refused, served] = await Promise.allSettled([client.encode(mel(4)), client.encode(mel(4))]);
  expect(refused).toMatchObject({ reason: { message: 'no memory left' } });
  expect(served.status).toBe('fulfilled');
});

test.each([
  ['a program that is missing', '/nowhere/helper', /^ANE encoder helper failed to spawn: .*ENOENT/],
  ['a program that ends at once', process.execPath, 'ANE encoder helper exited (code 3, signal null)'],
])('%s fails the start', async (_what, path, reason) => {
  const client = helper('exit', path);
  await expect(client.start()).rejects.toThrow(reason);
  expect(client.isRunning).toBe(false);
});

test('a greeting that makes no sense leaves the usual window', async () => {
  const client = helper('garbled');
  // JSON that can't be parsed gives an empty record instead of an error, so the start succeeds and
  // the defaults apply.
  expect(await client.start()).toEqual({});
  expect(client.windowFrames).toBe(3360);
});

test('more channels than there are is refused, never read', async () => {
  const client = helper('mels');
  await client.start();
  // 80 channels of 4 frames need 320 floats and there are 256. The check comes before anything is
  // sent, as the request would otherwise reach past the features.
  await expect(client.encode(mel(4))).rejects.toThrow('ANE encoder wants 80 mel channels instead of 64');
});

test('a helper that says nothing is given up', async () => {
  // Only these two are faked; the child process still runs in real time.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // The expectation is attached before the clock moves, so the rejection finds a handler waiting.
  const start = expect(helper('mute').start()).rejects.toThrow('did not become ready within 240000 ms');
  vi.advanceTimersByTime(240_000);
  await start;
});
