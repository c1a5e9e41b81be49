/*
 * Tests the private desktop that other tests run on: keys, pointer and pixels, sound, several
 * desktops at once, and what remains when one ends. Leftovers are found by searching the
 * environment of running processes for the desktop's home folder, a path no other desktop shares.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import { type DesktopOptions, startDesktop } from './desktop.ts';
import { firstLine } from './programs.ts';

/** How many running processes carry this text in their environment. */
function processesWith(text: string): number {
  return readdirSync('/proc').filter((name) => {
    try {
      return /^\d+$/.test(name) && readFileSync(`/proc/${name}/environ`, 'latin1').includes(text);
    } catch {
      // The process has ended since the folder was listed, or belongs to another user. Either way
      // it doesn't count.
      return false;
    }
  }).length;
}

/** One second of a tone, 16 bits, 16 kHz. */
function tone(): Buffer {
  // 16,000 samples of 2 bytes each.
  const samples = Buffer.alloc(32_000);
  for (let i = 0; i < 16_000; i++) {
    samples.writeInt16LE(Math.round(16_000 * Math.sin((i / 16_000) * 440 * 2 * Math.PI)), i * 2);
  }
  // The dots hold the place of numbers written below, 44 bytes in all.
  const header = Buffer.from('RIFF....WAVEfmt ....................data....', 'latin1');
  // The size of all that follows this field: 44 + 32,000 bytes less the first 8, which is 32,036.
  header.writeUInt32LE(36 + samples.length, 4);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20);
  header.writeUInt16LE(1, 22);
  header.writeUInt32LE(16_000, 24);
  // Bytes per second: 16,000 samples of 2 bytes, on one channel.
  header.writeUInt32LE(32_000, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.writeUInt32LE(samples.length, 40);
  return Buffer.concat([header, samples]);
}

test.each<[DesktopOptions['kind'], string]>([
  ['xfce', '#000000'],
  ['sway', '#222222'], // sway fills the screen with its windows
])('%s: keys reach the window that has the keyboard, and the screen shows it', async (kind, corner) => {
  await using desktop = await startDesktop({ width: 800, height: 600, kind });
  expect(await desktop.focusedWindow()).toBeUndefined();
  const first = await desktop.openEditor('First');
  const second = await desktop.openEditor('Second', { GDK_BACKEND: 'x11' });
  // Capitals, quotes and a dollar sign show that the text is typed as it stands, with no shell
  // expanding it.
  await desktop.keys.type('Hello, "World" $HOME');
  await expect.poll(second.text).toBe('Hello, "World" $HOME');

  await first.focus();
  expect(await desktop.focusedWindow()).toMatchObject({ title: 'First' });
  // A held key takes another path than a tapped one. The capital A proves that Shift is down
  // during the tap, the small b that it is up again.
  await desktop.keys.down('Shift_L');
  await desktop.keys.tap('a');
  await desktop.keys.up('Shift_L');
  await desktop.keys.tap('b');
  await expect.poll(first.text).toBe('Ab');

  await expect.poll(() => [desktop.pixel(300, 300), desktop.pixel(799, 599)]).toEqual(['#ffffff', corner]);

  await desktop.mouse.move(790, 20);
  expect(await desktop.mouse.position()).toEqual({ x: 790, y: 20 });
});

test('the microphone hears what is played into it, and not what programs play', async () => {
  await using desktop = await startDesktop();
  const wav = path.join(desktop.home, 'tone.wav');
  writeFileSync(wav, tone());
  const recorder = desktop.start(
    'parec',
    ['--format=s16le', '--rate=16000', '--channels=1', '--latency-msec=20'],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  const heard: Buffer[] = [];
  recorder.stdout?.on('data', (part: Buffer) => heard.push(part));
  const loudest = () => {
    // A part may end in the middle of a sample, so they are joined before any is read.
    const samples = Buffer.concat(heard);
    let peak = 0;
    for (let i = 0; i + 1 < samples.length; i += 2) peak = Math.max(peak, Math.abs(samples.readInt16LE(i)));
    return peak;
  };

  // The recorder must already be running, or the silence expected below would prove nothing.
  await expect.poll(() => heard.length).toBeGreaterThan(0);
  await new Promise((resolve) => desktop.start('paplay', [wav]).once('exit', resolve));
  expect(loudest()).toBe(0);
  await desktop.playIntoMicrophone(wav);
  // The tone peaks at 16,000, so this leaves room for some loss on the way but none for mere
  // noise.
  await expect.poll(loudest).toBeGreaterThan(12_000);
});

test('several desktops run side by side', async () => {
  const desktops = await Promise.all([1, 2, 3, 4].map(() => startDesktop()));
  try {
    const editors = await Promise.all(desktops.map((desktop) => desktop.openEditor()));
    // Each desktop gets a text of its own, so keys that strayed to a neighbour would show in both
    // editors.
    await Promise.all(desktops.map((desktop, i) => desktop.keys.type(`desktop ${i}`)));
    await expect
      .poll(() => Promise.all(editors.map((editor) => editor.text())))
      .toEqual(['desktop 0', 'desktop 1', 'desktop 2', 'desktop 3']);
  } finally {
    await Promise.all(desktops.map((desktop) => desktop.close()));
  }
  for (const { env } of desktops) expect(processesWith(`${env.HOME}`)).toBe(0);
});

test('nothing is left of a desktop whose test was killed', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'killed-'));
  try {
    const script = path.join(folder, 'script.ts');
    // The script leaves behind the hardest case: a shell in a session of its own that ignores
    // TERM. It prints its home last, when all of this is running.
    writeFileSync(
      script,
      `import { type DesktopOptions, startDesktop } from '${import.meta.dirname}/desktop.ts';
       const desktop = await startDesktop();
       desktop.start('setsid', ['-f', 'sh', '-c', 'trap "" TERM; while :; do sleep 1; done']);
       console.log(desktop.home);`,
    );
    const killed = spawn(process.execPath, [script], { stdio: ['ignore', 'pipe', 'inherit'] });
    const home = await firstLine(killed);
    await expect.poll(() => processesWith(home)).toBeGreaterThan(4);
    // SIGKILL can't be caught, so the script has no chance to close its desktop. The cleaning must
    // come from a process that outlives it.
    killed.kill('SIGKILL');
    await expect.poll(() => processesWith(home)).toBe(0);
    // The parent of the home is the desktop's whole folder, with its sockets and temporary files.
    await expect.poll(() => existsSync(path.dirname(home))).toBe(false);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
