/*
 * Runs one application on one desktop and dictates into a single editor from test to test. The
 * desktop, editor and speaker are made once and shared, so the editor's text keeps growing, and
 * the tests judge what was added since they began. Recordings go in through the microphone while
 * F8 is held, and the result is read back from the editor. The last test looks at the home folder
 * that the dictations before it have used.
 */
import { readdirSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Desktop, startDesktop } from './desktop/desktop.ts';
import type { Editor } from './desktop/editor.ts';
import { output } from './desktop/programs.ts';
import { signalAll } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { lettersWrong, recordings, startVorlen } from './vorlen.ts';

// The whole road with nothing replaced: keys, microphone, recognition, clipboard, editor.
let desktop: Desktop;
let editor: Editor;
let speaker: ReturnType<typeof createSpeaker>;

beforeAll(async () => {
  desktop = await startDesktop({ isStill: true });
  await startVorlen(desktop);
  editor = await desktop.openEditor();
  speaker = createSpeaker(desktop, editor);
});
// A test that fails between pressing and releasing F8 would otherwise leave the key down for the
// next one.
afterEach(() => desktop.releaseAll());
// The desktop is undefined when its start has failed.
afterAll(() => desktop?.close());

const [first, second] = recordings as [Recording, Recording];

test('a spoken sentence stands in the editor, and all else is as before', async () => {
  const clipboard = (...args: string[]) => output('xclip', ['-selection', 'clipboard', ...args], desktop.env);
  const copy = desktop.start('xclip', ['-selection', 'clipboard'], { stdio: ['pipe', 'ignore', 'ignore'] });
  copy.stdin?.end('what I had copied');
  const focus = desktop.start('xprop', ['-root', '-spy', '_NET_ACTIVE_WINDOW'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(() => void focus.kill());
  const focused: string[] = [];
  createInterface(focus.stdout as NodeJS.ReadableStream).on('line', (line) => focused.push(line));
  // The spy prints the active window once at the start and again at each change. Waiting for that
  // first line makes a length of 1 at the end mean that the focus never moved.
  await expect.poll(() => focused.length).toBe(1);

  expectSpoken(await speaker.newText(() => speaker.dictate(first)), first);

  await expect.poll(speaker.isCapsuleVisible).toBe(false);
  await expect.poll(() => clipboard('-o')).toBe('what I had copied');
  expect(focused).toHaveLength(1);
});

test('ten sentences in a row come in order', async () => {
  for (const recording of recordings.slice(0, 10)) {
    expectSpoken(await speaker.newText(() => speaker.dictate(recording)), recording);
  }
});

test('a sentence that begins while the one before is still being recognised comes whole, and behind it', async () => {
  const before = await editor.text();
  await speaker.speak(first);
  // The recogniser stands still before F8 is released, so the first sentence can't be done when
  // the second begins.
  signalAll(desktop, 'halvora-onnx', 'SIGSTOP');
  const goesOn = pause(2000).then(() => signalAll(desktop, 'halvora-onnx', 'SIGCONT'));
  await desktop.keys.up('F8');
  await pause(200);
  await speaker.dictate(second);
  // Dictation of the second sentence overlaps this timer; here the recogniser is surely running
  // again.
  await goesOn;

  const both = `${first.text} ${second.text}`;
  const getNew = async () => (await editor.text()).slice(before.length).trim();
  // Fewer than a tenth may be wrong: for 120 characters the limit is 12, so 11 pass.
  await expect.poll(async () => lettersWrong(await getNew(), both)).toBeLessThan(both.length / 10);
});

test('Escape drops what was said, and the next sentence comes alone', async () => {
  const before = await editor.text();
  await speaker.speak(first);
  await desktop.keys.tap('Escape');
  await expect.poll(speaker.isCapsuleVisible).toBe(false);
  await desktop.keys.up('F8');
  // Text that must not come can't be polled for, so it gets half a second to appear.
  await pause(500);
  expect(await editor.text()).toBe(before);

  expectSpoken(await speaker.newText(() => speaker.dictate(second)), second);
});

test('the recogniser keeps no record of its use for its makers', () => {
  const files = readdirSync(desktop.home, { recursive: true, encoding: 'utf8' });
  expect(files.filter((file) => file.includes('.onnxruntime'))).toEqual([]);
});
