/*
 * Shows two dictations from the key press to the text, on a virtual desktop. Vorlen and a text
 * editor are started there first, since `say` plays a recording into the microphone and then
 * watches that editor for new text. It prints how long the text took, and a screenshot is saved
 * during the second sentence. At the end the script takes over the application's exit code.
 */
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { startDesktop } from '../test/desktop/desktop.ts';
import { quitVorlen, recordings, startVorlen, watchCapsule } from '../test/vorlen.ts';

const picture = join(import.meta.dirname, '../dist/dictation.png');
const [first, second] = recordings;
if (!first || !second) throw new Error('there is nothing to say');

console.log('This machine has no display, so a virtual one shows what Vorlen does.\n');
await using desktop = await startDesktop({ width: 960, height: 440, env: settings() });
const application = await startVorlen(desktop, process.argv.slice(2));
// With these handlers a signal no longer ends this process at once: Vorlen quits, the wait for its
// exit ends, and the desktop is disposed of.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  process.on(signal, () => quitVorlen(desktop));
}

const editor = await desktop.openEditor();
await desktop.mouse.move(desktop.bounds.width, desktop.bounds.height);
await desktop.keys.tap('alt+F10'); // the window manager's key for a window as large as the screen
const isCapsuleVisible = watchCapsule(desktop);
console.log('Vorlen is running, and a text editor has the keyboard.');

await say(first);
await desktop.keys.tap('Return');
await say(second, () => desktop.screenshot(picture));
console.log(`\nHow it looked while the second sentence was spoken: ${picture}`);

if (process.env.CORVENA_HTTP_BRIDGE === '1') {
  console.log('The developer bridge is on, so Vorlen goes on running. Ctrl+C ends it.');
} else {
  await quitVorlen(desktop);
}
// An application that has already ended won't emit `exit` again, so its code is looked at first.
// One ended by a signal has no code, which counts as 1.
process.exitCode = application.exitCode ?? (await once(application, 'exit'))[0] ?? 1;

/** Holds the key, speaks, lets go, and waits for the text. */
async function say({ file, said }: (typeof recordings)[number], inTheMiddle = () => {}) {
  const before = await editor.text();
  await desktop.keys.down('F8');
  console.log('\nF8 is held.');
  while (!isCapsuleVisible()) await pause(5);
  console.log(`The microphone hears: "${said}"`);
  const spoken = desktop.playIntoMicrophone(file);
  // The recording plays on meanwhile; its end is awaited below, before the key is let go.
  await pause(1000);
  inTheMiddle();
  await spoken;
  await desktop.keys.up('F8');
  const released = performance.now();
  while ((await editor.text()) === before) await pause(2);
  const time = Math.round(performance.now() - released);
  console.log(
    `F8 is released. ${time} ms later the editor has: "${(await editor.text()).slice(before.length)}"`,
  );
  while (isCapsuleVisible()) await pause(5); // nobody goes on typing sooner
}

/** What the caller has set for the application; the rest of the environment belongs to this machine. */
function settings(): Record<string, string> {
  // `CORVENA_HTTP_BRIDGE` gets through, `PATH` does not.
  const ours = /^(VORLEN|CORVENA|HALVORA|QUASTEL)_|^LOG_LEVEL$/;
  return Object.fromEntries(
    Object.entries(process.env).filter((entry): entry is [string, string] => ours.test(entry[0])),
  );
}
