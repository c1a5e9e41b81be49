import { readdirSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest';
import { type Desktop, startDesktop } from './desktop/desktop.ts';
import type { Editor } from './desktop/editor.ts';
import { output } from './desktop/programs.ts';
import { processesOf } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { lettersWrong, recordings, startVorlen, watchListening } from './vorlen.ts';

// The whole road with nothing replaced: keys, microphone, recognition, clipboard, editor.
let desktop: Desktop;
let editor: Editor;
let speaker: ReturnType<typeof createSpeaker>;
let isListening: () => boolean;

beforeAll(async () => {
  desktop = await startDesktop();
  await startVorlen(desktop);
  editor = await desktop.openEditor();
  speaker = createSpeaker(desktop, editor);
  isListening = watchListening(desktop);
});
afterEach(() => desktop.releaseAll());
afterAll(() => desktop?.close());

const [first, second, third] = recordings as [Recording, Recording, Recording];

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
  const [recogniser] = processesOf(desktop, 'halvora-onnx');
  if (!recogniser) throw new Error('no recogniser runs');
  process.kill(recogniser, 'SIGSTOP'); // it takes about two seconds
  await desktop.keys.up('F8');
  await pause(200);
  await expect.poll(isListening, { interval: 5 }).toBe(false);
  await desktop.keys.down('F8');
  await expect.poll(isListening, { interval: 5 }).toBe(true);
  const goesOn = pause(1500).then(() => process.kill(recogniser, 'SIGCONT'));
  await desktop.playIntoMicrophone(second.file);
  await desktop.keys.up('F8');
  await goesOn;

  const both = `${first.text} ${second.text}`;
  const getNew = async () => (await editor.text()).slice(before.length).trim();
  await expect.poll(async () => lettersWrong(await getNew(), both)).toBeLessThan(both.length / 10);
});

test('Escape drops what was said, and the next sentence comes alone', async () => {
  const before = await editor.text();
  await speaker.speak(first);
  await desktop.keys.tap('Escape');
  await expect.poll(speaker.isCapsuleVisible).toBe(false);
  await desktop.keys.up('F8');
  await pause(500);
  expect(await editor.text()).toBe(before);

  expectSpoken(await speaker.newText(() => speaker.dictate(second)), second);
});

test('after the recogniser was killed the next sentence comes', async () => {
  await desktop.keys.down('F8');
  await expect.poll(speaker.isCapsuleVisible).toBe(true);
  const [recogniser] = processesOf(desktop, 'halvora-onnx');
  if (!recogniser) throw new Error('no recogniser runs');
  process.kill(recogniser, 'SIGKILL');
  await desktop.keys.up('F8');
  await expect.poll(() => processesOf(desktop, 'halvora-onnx')).not.toEqual([]);
  await pause(1000); // it loads the model again

  expectSpoken(await speaker.newText(() => speaker.dictate(third)), third);
});

test('the recogniser keeps no record of its use for its makers', () => {
  const files = readdirSync(desktop.home, { recursive: true, encoding: 'utf8' });
  expect(files.filter((file) => file.includes('.onnxruntime'))).toEqual([]);
});
