/*
 * Checks when `AudioActivityDetector` reports that another program keeps using the microphone.
 * `watch` starts a detector on a fake microphone and collects the reported durations. The small
 * step functions below it make up the table of cases, and the later tests drive the same fake by
 * hand to cover refused uses and polling.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AudioActivityDetector } from './audioActivityDetector.ts';
import type { Microphone } from './microphone.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** With a microphone that a test uses: through a listener that can die, or without one. */
function watch({ hasListener = true } = {}) {
  // Both are replaced later, `hear` when the detector calls `listen` and `die` when the promise is
  // made. That is why `watch` returns wrappers that look them up at each call.
  let hear = (_isActive: boolean) => {};
  let die = () => {};
  const microphone = {
    listen: vi.fn<Microphone['listen']>((listener) => {
      hear = listener;
      // A pending promise is a listener that lives, a resolved one is a listener that has ended.
      // Without a listener it resolves at once, which makes the detector poll.
      return hasListener ? new Promise((resolve) => (die = resolve)) : Promise.resolve();
    }),
    confirm: vi.fn(async () => true),
    isUsed: vi.fn(async () => false),
  };
  const detector = new AudioActivityDetector(() => microphone, 'linux');
  const told: number[] = [];
  detector.on('sustained-audio-detected', ({ durationMs }) => told.push(durationMs));
  detector.start();
  return { detector, microphone, told, hear: (isActive: boolean) => hear(isActive), die: () => die() };
}
type Watch = ReturnType<typeof watch>;

/**
 * Gives back a step instead of running it, hence the second pair of brackets outside the table.
 * The async variant also lets promises settle between timers.
 */
const seconds = (count: number) => () => vi.advanceTimersByTimeAsync(count * 1000);
const use = ({ hear }: Watch) => hear(true);
const idle = ({ hear }: Watch) => hear(false);
const record = ({ detector }: Watch) => detector.setUserRecording(true);
const endRecording = ({ detector }: Watch) => detector.setUserRecording(false);
const dismiss = ({ detector }: Watch) => detector.dismiss();
const rearm = ({ detector }: Watch) => detector.resetPrompt();

// Use counts once it has lasted two seconds. After that it takes a minute of silence before
// another is reported, or five minutes after a dismissal. A second idle doesn't restart the minute
// (30 + 30 seconds are enough), and silence during a recording of ours counts too (5 + 55). A use
// that begins a second too early stays unreported however long it lasts.
test.each<[string, ((watch: Watch) => unknown)[], times: number]>([
  ['a short use', [use, seconds(1.9), idle, seconds(60)], 0],
  ['a longer one, also when others join', [use, seconds(1), use, seconds(1), use, seconds(60)], 1],
  ['a pause of less than a minute', [use, seconds(2), idle, seconds(59), use, seconds(60)], 1],
  [
    'a minute of silence between two',
    [use, seconds(2), idle, seconds(30), idle, seconds(30), use, seconds(2)],
    2,
  ],
  ['a recording of ours', [use, seconds(1), record, seconds(60), endRecording, seconds(60)], 0],
  [
    'a use that ends during a recording of ours',
    [use, seconds(2), record, idle, seconds(5), endRecording, seconds(55), use, seconds(2)],
    2,
  ],
  ['a use after a dismissal', [use, seconds(2), dismiss, idle, seconds(299), use, seconds(60)], 1],
  ['one five minutes later', [use, seconds(2), dismiss, idle, seconds(300), use, seconds(2)], 2],
  ['one after somebody said yes', [use, seconds(2), rearm, use, seconds(2)], 2],
])('%s', async (_, steps, times) => {
  const run = watch();
  for (const step of steps) await step(run);
  expect(run.told).toEqual(Array(times).fill(2000));
});

test('what the sound server does for itself is no program, and doesn’t keep the next one from being noticed', async () => {
  const { told, hear, microphone } = watch();
  hear(true);
  await seconds(2)();
  hear(false);
  // The refused use gets no idle of its own. If it were still taken for a use going on, the next
  // `hear(true)` would change nothing and the count would stay at 1.
  microphone.confirm.mockResolvedValueOnce(false);
  hear(true);
  await seconds(62)();
  hear(true);
  await seconds(2)();
  expect(told).toHaveLength(2);
});

test('a listener that dies is replaced by polling, once', async () => {
  const { detector, microphone, told, die } = watch();
  await seconds(60)();
  expect(microphone.isUsed).not.toHaveBeenCalled();
  microphone.isUsed.mockResolvedValue(true);
  die();
  await seconds(9)();
  // Polls at 0, 3, 6 and 9 seconds make four calls. The second is the first to find more than two
  // seconds of use, so 3000 is reported and not 2000.
  expect([microphone.isUsed.mock.calls.length, told]).toEqual([4, [3000]]);
  detector.stop();
  detector.start();
  await seconds(9)();
  // Starting again tries a listener first. This one lives, so the count of polls stays at 4.
  expect([microphone.listen.mock.calls.length, microphone.isUsed.mock.calls.length]).toEqual([2, 4]);
});

test('polls don’t overlap, and pause while somebody records', async () => {
  const { detector, microphone, told } = watch({ hasListener: false });
  microphone.isUsed.mockImplementation(async () => {
    await new Promise((resolve) => setTimeout(resolve, 4000));
    return true;
  });
  await seconds(9)();
  // With answers that take four seconds, the second poll is still waiting at second 9. Its answer
  // arrives during the recording and must not be reported.
  expect(microphone.isUsed).toHaveBeenCalledTimes(2);
  detector.setUserRecording(true);
  await seconds(30)();
  expect([microphone.isUsed.mock.calls.length, told]).toEqual([2, []]);
});
