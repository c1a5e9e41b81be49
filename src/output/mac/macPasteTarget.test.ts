import { expect, test } from 'vitest';
import { prepareStandIns } from '../../../test/standIns.ts';
import { judgeField, MacPasteTarget, type PasteTargetSnapshot } from './macPasteTarget.ts';

const programs = prepareStandIns();

test.each([
  ['echo 4711', 4711],
  ['echo none', undefined],
  ['exit 1', undefined],
])('the application in front (%s) becomes the target', async (script, pid) => {
  const target = new MacPasteTarget(programs.env);
  // An old target has to go even when the query fails, or the next paste could be meant for the
  // wrong application.
  target.lastTargetPid = 1;
  programs.add('osascript', script);
  await target.captureTargetPid();
  expect(target.lastTargetPid).toBe(pid);
});

test.each([
  ['echo ok', true],
  ['echo not_found', false],
  ['exec sleep 5', false],
])('asked to come to the front, it does (%s): %s', async (script, isActive) => {
  const target = new MacPasteTarget(programs.env);
  programs.add('osascript', script);
  // Without a captured process it gives up before running any program.
  expect(await target.activateTargetPid()).toBe(false);
  expect(programs.calls()).toEqual([]);
  target.lastTargetPid = 4711;
  expect(await target.activateTargetPid()).toBe(isActive);
});

const held = (value: string): PasteTargetSnapshot => ({ readable: true, value });

test.each<[PasteTargetSnapshot, now: string | undefined, text: string, reason: string, retryable?: boolean]>([
  [held('Hello'), 'Hello world', 'world', 'verified'],
  [held('Hello'), 'Hello', 'Hello', 'unchanged', true],
  [held('Hello'), 'Hallo', 'world', 'expected-text-not-found'],
  [held('Hello'), '', 'world', 'empty-focused-value'],
  [held('Hello'), undefined, 'world', 'unreadable-after-paste'],
  [{ readable: false }, 'abc', 'abc', 'verified'],
  [{ readable: false }, 'abc', 'xyz', 'expected-text-not-found'],
])('%o, then %j: %j is %s', (before, now, text, reason, retryable = false) => {
  expect(judgeField(now, text, before)).toEqual({ inserted: reason === 'verified', retryable, reason });
});

test('a field is read until the text is there, but no more once it cannot be read', async () => {
  const target = new MacPasteTarget(programs.env);
  programs.add('osascript', 'printf "%s\\n" old');
  const before = held('old');
  // Whoever answers late goes unheard: the paste doesn't wait.
  await expect.poll(() => target.capturePasteTargetSnapshot(7)).toEqual(before);
  const verify = () => target.verifyPasteCompleted(7, 'new', before, { delayMs: 0 });
  // "unchanged" is worth another try, so all three attempts are used; the length is that of "old",
  // without the printed line break.
  expect(await verify()).toMatchObject({ attempts: 3, reason: 'unchanged', length: 3 });
  programs.add('osascript', 'exit 1');
  // A field that can't be read isn't retryable, so the first attempt is the last.
  expect(await verify()).toMatchObject({ attempts: 1, reason: 'unreadable-after-paste' });
});
