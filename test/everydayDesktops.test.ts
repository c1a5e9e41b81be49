/*
 * Starts a whole GNOME or Plasma desktop for each run, goes through the onboarding and dictates
 * two sentences, then drops a third with Escape. Finally it kills the application and watches the
 * desktop's own list of shortcuts until the entry is gone. Each run has its own desktop, so
 * neither depends on the other.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { expect, type TestContext, test } from 'vitest';
import { type Desktop, type DesktopOptions, startDesktop } from './desktop/desktop.ts';
import { output } from './desktop/programs.ts';
import { finishOnboarding } from './onboarding.ts';
import { signalAll } from './shell.ts';
import { createSpeaker, expectSpoken, type Recording } from './speaker.ts';
import { recordings, startVorlen } from './vorlen.ts';

const [first, second] = recordings as [Recording, Recording];

/** What tells which programs hold a shortcut. */
const SHORTCUTS = {
  gnome: 'gsettings get org.gnome.settings-daemon.plugins.media-keys custom-keybindings',
  plasma:
    'gdbus call --session -d org.kde.kglobalaccel -o /kglobalaccel -m org.kde.KGlobalAccel.allComponents',
};

// What most people have, with nothing replaced, from an empty home folder on.
test.for(['gnome', 'plasma'] as const)(
  'under %s a new person dictates, and a crash leaves nothing',
  async (kind, context) => {
    // The desktop is closed at the end of the test, even when an expectation fails.
    await using desktop = await startOrSkip(kind, context);
    const { keys } = desktop;
    await startVorlen(desktop);
    await finishOnboarding(desktop);
    const editor = await desktop.openEditor();
    const speaker = createSpeaker(desktop, editor);

    for (const recording of [first, second]) {
      expectSpoken(await speaker.newText(() => speaker.dictate(recording)), recording);
      await expect.poll(speaker.isCapsuleVisible).toBe(false);
    }

    const before = await editor.text();
    await speaker.speak(first);
    await keys.tap('Escape');
    await expect.poll(speaker.isCapsuleVisible).toBe(false);
    await keys.up('F8');
    await pause(500);
    expect(await editor.text()).toBe(before);

    // The command is split at every space, so no argument in the table may contain one.
    const [command = '', ...args] = SHORTCUTS[kind].split(' ');
    const shortcuts = () => output(command, args, desktop.env);
    // Without this check, the absence after the crash would prove nothing.
    expect(await shortcuts()).toContain('halvora');
    // A program can't catch SIGKILL, so its own exit handlers have no part in removing the
    // shortcut.
    signalAll(desktop, 'src/app/main.ts', 'SIGKILL');
    await keys.tap('F8');
    await expect.poll(shortcuts).not.toContain('halvora');
  },
);

/** Not every machine can start each of them; the one that decides on our work can. */
async function startOrSkip(kind: DesktopOptions['kind'], { skip }: TestContext): Promise<Desktop> {
  try {
    return await startDesktop({ kind });
  } catch (error) {
    // In CI a desktop that fails to start fails the test; elsewhere the test is skipped with the
    // reason.
    if (process.env.CI) throw error;
    return skip(`${kind} doesn't start on this machine: ${(error as Error).message}`);
  }
}
