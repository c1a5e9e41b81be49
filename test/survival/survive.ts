import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { createWav } from '../../src/dictation/ui/wavWriter.ts';
import { type Desktop, startDesktop } from '../desktop/desktop.ts';
import { output } from '../desktop/programs.ts';
import { processesOf, signalAll } from '../shell.ts';
import { createSpeaker, type Recording } from '../speaker.ts';
import { lettersWrong, quitVorlen, recordings, startVorlen } from '../vorlen.ts';

/**
 * What becomes of the sentence under way when a process of the application is killed, or stopped for good. In every
 * case the next three arrive, and nothing stays taken. With the main process all others end, at whatever moment: it is
 * tried at one of them, and the application started again.
 * The recogniser comes late: one that is stopped while it loads its model has minutes for that.
 */
const table = `
  process          command line          idle       speaking  thinking   pasting
  key listener     linux-key-listener    -          arrives   arrives    arrives
  pages            WebKitWebProcess      -          arrives   arrives    arrives
  network process  WebKitNetworkProcess  -          arrives   arrives    arrives
  desktop host     -m\0host              -          arrives   arrives    arrives, or waits on the clipboard
  recogniser       halvora-onnx          -          arrives   arrives    arrives
  main process     src/app/main.ts       not tried  is lost   not tried  not tried
`;
const [titles = [], ...rows] = table
  .trim()
  .split('\n')
  .map((line) => line.trim().split(/ {2,}/));

const harms = { killed: 'SIGKILL', stopped: 'SIGSTOP' } as const;

/** Whoever is held up until the harm is done. */
const slow = { idle: '', speaking: '', thinking: 'halvora-onnx', pasting: 'editor.py' };

/** Each call has a file of its own: so they run side by side, and mostly wait. */
export const survive = (harm: keyof typeof harms, moment: keyof typeof slow) =>
  test(`each process is ${harm} while ${moment}`, async () => {
    await using desktop = await startDesktop({ isStill: true });
    const others = processesOf(desktop, '');
    const underWay = firstWords(desktop, 9, 850, 'двадцать пять');
    const next = [
      firstWords(desktop, 10, 560, 'программа'),
      firstWords(desktop, 2, 700, 'мне нравится'),
      firstWords(desktop, 3, 850, 'напиши мне'),
    ];

    let { editor, speaker } = await start(desktop);
    for (const row of rows) {
      const [name, victim = ''] = row;
      const fate = row[titles.indexOf(moment)] ?? '';
      if (fate === 'not tried') continue;
      const before = await editor.text();

      if (moment !== 'idle') await speaker.speak(underWay);
      if (slow[moment]) {
        signalAll(desktop, slow[moment], 'SIGSTOP');
        await desktop.keys.up('F8');
        await pause(400);
      }
      expect(processesOf(desktop, victim), name).not.toEqual([]);
      signalAll(desktop, victim, harms[harm]);
      if (slow[moment] && slow[moment] !== victim) signalAll(desktop, slow[moment], 'SIGCONT');
      await desktop.keys.up('F8');

      if (name === 'main process') {
        editor.close();
        ({ editor, speaker } = await start(desktop));
      }
      for (const sentence of next) {
        await pause(200);
        // Whoever sees that it still listens presses the key once more.
        if (speaker.isListening()) await desktop.keys.tap('F8');
        await speaker.dictate(sentence);
      }

      const arrived = async () => {
        const text = (await editor.text()).replace(before, '').trim();
        const isMissing = fate.includes('clipboard') && !text.startsWith(underWay.text);
        return isMissing ? `${await readClipboard(desktop)} ${text}` : text;
      };
      const expected = (fate.startsWith('arrives') ? [underWay, ...next] : next).map(({ text }) => text);
      await expect.poll(arrived, { message: name }).toSatisfy(isLike(expected.join(' ')));
      await expect.poll(() => takenKeys(desktop, 'Escape'), { message: name }).toBe('');
      await expect.poll(() => openMicrophones(desktop), { message: name }).toEqual([]);
    }

    await quitVorlen(desktop);
    expect(await takenKeys(desktop, 'F8', 'Escape')).toBe('');
    // What a person had copied may still be kept for them.
    const left = () =>
      processesOf(desktop, '')
        .filter((id) => !others.includes(id))
        .map((id) => readFileSync(`/proc/${id}/cmdline`, 'utf8'))
        .filter((line) => !/test.desktop|clipboard_keeper/.test(line));
    await expect.poll(left).toEqual([]);
  });

async function start(desktop: Desktop) {
  await startVorlen(desktop);
  const editor = await desktop.openEditor();
  return { editor, speaker: createSpeaker(desktop, editor) };
}

/** A page that dies may take a quarter of a second with it. */
const isLike = (expected: string) => (text: string) => lettersWrong(text, expected) < expected.length / 10;

/** The first words of a recording between silences: on a busy machine one is heard late, and for longer. */
function firstWords(desktop: Desktop, number: number, ms: number, text: string): Recording {
  const { file } = recordings[number - 1] as Recording;
  const samples = new Int16Array(new Uint8Array(readFileSync(file)).buffer, 44, 16 * ms);
  const words = path.join(desktop.home, `${number}.wav`);
  writeFileSync(words, createWav([silence(150), samples, silence(400)]));
  return { file: words, said: text, text };
}

const silence = (ms: number) => new Int16Array(16 * ms);

const readClipboard = (desktop: Desktop) =>
  output('xclip', ['-o', '-selection', 'clipboard'], desktop.env).catch(() => '');

async function openMicrophones(desktop: Desktop): Promise<string[]> {
  const listeners = await output('pactl', ['list', 'short', 'source-outputs'], desktop.env);
  return listeners.split('\n').filter((line) => /^\d+\t\d+\t\d+\t/.test(line)); // the sound server's own have no client
}

/** Those that no other program could have. */
const takenKeys = (desktop: Desktop, ...keys: string[]) =>
  output('/usr/bin/python3', ['-c', TRY_TO_TAKE, ...keys], desktop.env);

const TRY_TO_TAKE = `
import sys
from Xlib import X, XK, display, error
d = display.Display()
for key in sys.argv[1:]:
  refused = error.CatchError(error.BadAccess)
  code = d.keysym_to_keycode(XK.string_to_keysym(key))
  d.screen().root.grab_key(code, 0, True, X.GrabModeAsync, X.GrabModeAsync, onerror=refused)
  d.sync()
  if refused.get_error(): print(key)
`;
