/*
 * Plays scripted key sequences against HoldToTalk on fake timers and compares the commands with
 * the milliseconds at which they came. The fake clock drives both the timers and
 * `performance.now()`, so the times are exact.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { HoldToTalk } from './holdToTalk.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// Each step: "+" presses, "-" releases, "other" is another key, a number lets so many milliseconds pass.
const bouncing = { cooldown: 100 };
// In the fourth row the timer of the first press fires at 150, while the second press, begun at
// 120, is down. Their `since` differ, so nothing starts, and the release at 220 only hides. In the
// row that bounces, the press at 260 comes 60 ms after the release, within the cooldown of 100,
// and is ignored.
test.each([
  ['a hold', {}, ['+', 400, '-'], ['start at 150', 'stop at 400']],
  ['a short press', {}, ['+', 149, '-', 400], ['hide at 149']],
  ['a key that repeats', {}, ['+', 100, '+', 100, '+', 100, '-'], ['start at 150', 'stop at 300']],
  [
    'a second press in the time of the first',
    {},
    ['+', 100, '-', 20, '+', 100, '-', 400],
    ['hide at 100', 'hide at 220'],
  ],
  [
    'a second press that is held',
    {},
    ['+', 100, '-', '+', 200, '-'],
    ['hide at 100', 'start at 250', 'stop at 300'],
  ],
  ['another key at once', {}, ['+', 100, 'other', 400, '-'], ['forget at 100']],
  ['another key while one speaks', {}, ['+', 200, 'other', 400, '-'], ['start at 150', 'stop at 600']],
  ['a release without a press', {}, ['-', 200], []],
  ['a key that bounces', bouncing, ['+', 200, '-', 60, '+', 200, '-'], ['start at 150', 'stop at 200']],
  ['a key that counts at once', { minHold: 0 }, ['+', 50, '-'], ['start at 0', 'stop at 50']],
  ['a lost release', { longest: 1000 }, ['+', 5000, '-'], ['start at 150', 'stop at 1000']],
  [
    'a release in time, and then another press',
    { longest: 1000 },
    ['+', 900, '-', '+', 400],
    ['start at 150', 'stop at 900', 'start at 1050'],
  ],
])('%s', (_, options, steps, expected) => {
  const start = performance.now();
  const commands: string[] = [];
  const hold = new HoldToTalk((command) => {
    // `listen` comes with every press that is accepted, so it would only lengthen the expected
    // lists.
    if (command !== 'listen') commands.push(`${command} at ${performance.now() - start}`);
  });
  for (const step of steps) {
    if (step === '+') hold.press(options);
    else if (step === '-') hold.release();
    else if (step === 'other') hold.interrupt();
    else vi.advanceTimersByTime(Number(step));
  }
  expect(commands).toEqual(expected);
});
