/*
 * Checks how the client starts, watches, restarts and stops its worker process. The first group
 * drives a fake worker under fake timers: a test sends a request, lets the start settle, then
 * makes the newest worker reply or exit and moves the clock to the edge of a delay. The second
 * group forks the real worker and looks at its replies, its log and whether its process is gone.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { debugLogger } from '../base/debugLogger.ts';
import { OnnxWorkerClient } from './onnxWorkerClient.ts';
import type { WorkerRequest } from './worker/protocol.ts';

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(debugLogger, level).mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
  // Fake timers left on would stall the tests that wait for a real process.
  vi.useRealTimers();
});

/** A worker that does only what a test says. */
class FakeWorker extends EventEmitter {
  pid = 1;
  stdout = null;
  stderr = null;
  exitCode: number | null = null;
  signalCode: string | null = null;
  sent: WorkerRequest[] = [];
  send(request: WorkerRequest): void {
    this.sent.push(request);
  }
  /**
   * A signal leaves the code null, which the client counts as a crash just like a code other than
   * 0.
   */
  kill(signal: string): void {
    this.signalCode = signal;
    this.emit('exit', null, signal);
  }
  end(code: number): void {
    this.exitCode = code;
    this.emit('exit', code, null);
  }
  answer(result: object = { ok: true }): void {
    // Replies to the newest message only; requests sent before it stay pending.
    this.emit('message', { id: this.sent.at(-1)?.id, result });
  }
  refuse(message: string): void {
    this.emit('message', { id: this.sent.at(-1)?.id, error: { message } });
  }
}

function setUp() {
  const workers: FakeWorker[] = [];
  const client = new OnnxWorkerClient(() => {
    const worker = new FakeWorker();
    workers.push(worker);
    // The client listens for 'spawn' only after this function has returned. Emitted at once, the
    // event would be missed and the start would never finish.
    process.nextTick(() => worker.emit('spawn'));
    return worker as unknown as ChildProcess;
  });
  const news: string[] = [];
  client.on('lost', (model) => news.push(`lost ${model}`));
  client.on('restored', (model) => news.push(`restored ${model}`));
  client.on('abandoned', (model, { message }) => news.push(`abandoned ${model}: ${message}`));
  return { client, workers, news, latest: () => workers.at(-1) as FakeWorker };
}

/** Lets a start that is under way finish. */
const settle = () => vi.advanceTimersByTimeAsync(0);

describe('with time in our hands', () => {
  beforeEach(() => {
    // setInterval stays real, so moving the clock doesn't run the client's one-second pulse, which
    // would kill a silent worker in the tests that skip 30 or 60 seconds.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  });

  test('starts the worker once for all who wait, and matches replies by number', async () => {
    const { client, workers, latest } = setUp();
    const first = client.request('text.embed', { text: 'one' });
    const second = client.request('text.embed', { text: 'two' });
    await settle();
    expect(workers).toHaveLength(1);
    expect(latest().sent.map(({ id }) => id)).toEqual([1, 2]);
    latest().emit('message', { id: 2, result: { text: 'two' } });
    // The replies come in reverse, so matching them by order of arrival would swap the results.
    latest().emit('message', { id: 1, result: { text: 'one' } });
    expect([await first, await second]).toEqual([{ text: 'one' }, { text: 'two' }]);
  });

  test('gives up a request after its time, and ignores the late reply', async () => {
    const { client, latest } = setUp();
    // The expectation is attached before the clock moves, so that the rejection finds a handler.
    const late = expect(client.request('text.embed', { text: '' })).rejects.toThrow(
      'onnx worker request timeout: text.embed',
    );
    await settle();
    await vi.advanceTimersByTimeAsync(30_000);
    await late;
    // The timeout has taken the request out of the pending map, so this reply finds no one and
    // must not throw.
    latest().answer();
  });

  test('fails the oldest of a thousand requests for a new one', async () => {
    const { client, latest } = setUp();
    const oldest = expect(client.request('ping', {})).rejects.toThrow('ONNX worker request queue full');
    const others = Array.from({ length: 999 }, () => client.request('ping', {}).catch(() => {}));
    // Requests count as pending only once the worker has started. Now 1 + 999 are, and the next
    // one meets the limit of 1000.
    await settle();
    const newest = client.request('ping', {});
    await oldest;
    await settle();
    latest().answer();
    expect(await newest).toEqual({ ok: true });
    // Rejects the 999 still waiting, whose catch handlers swallow it; code 0 plans no restart.
    latest().end(0);
    await Promise.all(others);
  });

  test('starts a dying worker again after 1, 2, 4, 8 and 16 seconds, then no more', async () => {
    const { client, workers, latest, news } = setUp();
    const load = client.request('text.load', { modelDir: 'texts' });
    await settle();
    latest().answer();
    await load;
    // The index is the number of crashes so far. In the first round there is one worker, still one
    // after 999 ms, and two after 1000 ms.
    for (const [crashes, seconds] of [1, 2, 4, 8, 16].entries()) {
      // The reload in each new worker is never answered, so no success resets the crash count and
      // the delays keep growing.
      latest().kill('SIGSEGV');
      await expect(client.request('ping', {})).rejects.toThrow('worker restarting');
      await vi.advanceTimersByTimeAsync(seconds * 1000 - 1);
      expect(workers).toHaveLength(crashes + 1);
      await vi.advanceTimersByTimeAsync(1);
      expect(workers).toHaveLength(crashes + 2);
    }
    // The sixth crash in a row exceeds the five delays, so the client gives up and drops the
    // stored load.
    latest().end(1);
    await expect(client.request('ping', {})).rejects.toThrow('worker unavailable');
    expect(news.slice(-2)).toEqual(['lost text', 'abandoned text: worker unavailable']);
  });

  test('forgets the crashes after a success, not after an error', async () => {
    const { client, workers, latest } = setUp();
    const ask = async (reply: (worker: FakeWorker) => void) => {
      const asked = client.request('ping', {}).catch(() => {});
      await settle();
      reply(latest());
      await asked;
    };
    await ask((worker) => worker.end(1));
    await vi.advanceTimersByTimeAsync(1000);
    // An error reply leaves the count at 1. The next crash is therefore the second and waits 2000
    // ms: still two workers after one second, three after two.
    await ask((worker) => worker.refuse('no'));
    latest().end(1);
    await vi.advanceTimersByTimeAsync(1000);
    expect(workers).toHaveLength(2);
    await vi.advanceTimersByTimeAsync(1000);
    expect(workers).toHaveLength(3);
    // A success sets the count back to 0, so the crash that follows waits only one second again.
    await ask((worker) => worker.answer());
    latest().end(1);
    await vi.advanceTimersByTimeAsync(1000);
    expect(workers).toHaveLength(4);
  });

  test('loads again what a worker held, but not what was unloaded in the meantime', async () => {
    const { client, latest, news } = setUp();
    const paths = { encoderPath: 'e', decoderPath: 'd', joinerPath: 'j', vocabPath: 'v', aneEncoder: null };
    for (const load of [
      () => client.request('corvena.load', paths),
      () => client.request('speaker.load', { modelPath: 'voices' }),
    ]) {
      const loaded = load();
      await settle();
      latest().answer();
      await loaded;
    }
    latest().end(1);
    await vi.advanceTimersByTimeAsync(1000);
    expect(latest().sent.map(({ method, payload }) => [method, payload])).toEqual([
      ['corvena.load', paths],
      ['speaker.load', { modelPath: 'voices' }],
    ]);
    // Answers only the speaker's load, the last one sent. The other stays pending, which is why
    // the news has no 'restored corvena'.
    latest().answer();
    await settle();
    expect(news).toEqual(['lost corvena', 'lost speaker', 'restored speaker']);

    latest().end(1);
    // The call is refused, yet it has already removed the stored load, so the next worker gets the
    // speaker's alone.
    await expect(client.request('corvena.unload', {})).rejects.toThrow('worker restarting');
    await vi.advanceTimersByTimeAsync(1000);
    expect(latest().sent.map(({ method }) => method)).toEqual(['speaker.load']);
    // An error reply to a reload abandons the model; a crash during the reload would have kept it
    // for the next worker.
    latest().refuse('the file is gone');
    await settle();
    expect(news.at(-1)).toBe('abandoned speaker: the file is gone');
  });

  test('after an orderly end the next request starts another worker', async () => {
    const { client, workers, latest } = setUp();
    const interrupted = expect(client.request('ping', {})).rejects.toThrow('ONNX worker crashed');
    await settle();
    latest().end(0);
    await interrupted;
    // Longer than the longest restart delay of 16 seconds, so a planned restart would have shown
    // itself.
    await vi.advanceTimersByTimeAsync(60_000);
    expect(workers).toHaveLength(1);
    client.request('ping', {}).catch(() => {});
    await settle();
    expect(workers).toHaveLength(2);
  });

  test('replaces a worker that hangs, not one that works or loads', async () => {
    // Here the pulse is under test, so setInterval must follow the fake clock too. This has to
    // come before the client sets its interval.
    vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] });
    const { client, workers, latest } = setUp();
    const load = client.request('text.load', { modelDir: 'texts' }, { timeoutMs: 300_000 });
    await vi.advanceTimersByTimeAsync(120_000);
    // While a load is pending the pulse neither counts silence nor sends pings, so the load is
    // still the last message and gets this answer.
    latest().answer();
    await load;

    const long = client.request('text.embed', { text: 'long' }, { timeoutMs: 600_000 });
    await settle();
    const { id } = latest().sent.at(-1) as WorkerRequest;
    for (let run = 0; run < 20; run++) {
      await vi.advanceTimersByTimeAsync(5000);
      // A ping has id 0, which no request uses since theirs begin at 1. The reply settles nothing
      // but resets the silence count, which thus stays below 8 through 100 seconds.
      latest().answer(); // to the last ping
    }
    expect(latest().sent.at(-1)).toEqual({ id: 0, method: 'ping', payload: {} });
    latest().emit('message', { id, result: { text: 'done' } });
    expect(await long).toEqual({ text: 'done' });

    const lost = expect(client.request('text.embed', { text: '' })).rejects.toThrow('ONNX worker crashed');
    // The eighth silent turn kills the worker at 8 seconds, and the first restart delay of one
    // second brings the next worker at 9.
    await vi.advanceTimersByTimeAsync(9000);
    await lost;
    expect(workers.map(({ signalCode }) => signalCode)).toEqual(['SIGKILL', null]);
  });

  test('kills a worker that does not stop when it is told to', async () => {
    const { client, latest } = setUp();
    client.request('ping', {}).catch(() => {});
    await settle();
    const stopped = client.stop();
    // With a worker present, stop() sends the shutdown before its first await, so it can be seen
    // without moving the clock.
    expect(latest().sent.at(-1)).toEqual({ id: 0, method: 'shutdown', payload: {} });
    await vi.advanceTimersByTimeAsync(5000);
    await stopped;
    expect(latest().signalCode).toBe('SIGKILL');
  });
});

describe('with a real worker', () => {
  const folder = temporaryFolder();
  let client: OnnxWorkerClient;
  beforeEach(() => {
    client = new OnnxWorkerClient();
    client.attach({ getFolder: () => folder });
  });
  afterEach(async () => {
    await client.stop();
  });

  test('answers, reports what fails, and goes on', async () => {
    const sessions = { speaker: false, text: false, corvena: false };
    expect(await client.request('ping', {})).toEqual({ ok: true, sessions });
    await expect(client.request('text.embed', { text: '' })).rejects.toThrow('text session not loaded');
    // The cast gets a name past the types that the worker has no handler for.
    await expect(client.request('sing' as 'ping', {})).rejects.toThrow('unknown method: sing');
    expect(await client.request('corvena.unload', {})).toEqual({ ok: true });
    // Waits for the process to exit, so the log is complete when it is read.
    await client.stop();

    const log = readFileSync(join(folder, 'logs/onnx-worker.log'), 'utf8').trim().split('\n');
    // Two requests failed above, but 'handler threw' stands in the log once.
    expect(log.map((line) => JSON.parse(line).message)).toEqual([
      'worker boot',
      'worker initialized',
      'handler threw',
      'shutdown requested',
    ]);
  });

  test('a stop during the start leaves no worker behind', async () => {
    const info = vi.spyOn(debugLogger, 'info');
    // The request passes its first check before stop() is called and is turned away by the second,
    // after the start has finished.
    const early = expect(client.request('ping', {})).rejects.toThrow('worker shutting down');
    await client.stop();
    await early;
    const spawned = info.mock.calls.filter(([message]) => message === 'onnx worker spawned');
    const pids = spawned.map(([, context]) => (context as { pid: number }).pid);
    expect(pids).toHaveLength(1);
    // Signal 0 sends nothing and only asks whether the process exists; ESRCH means that it
    // doesn't.
    for (const pid of pids) expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  });
});
