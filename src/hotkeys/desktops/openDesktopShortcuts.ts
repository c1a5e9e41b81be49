import type { DesktopShortcuts } from './desktopShortcuts.ts';
import { GnomeShortcutManager } from './gnomeShortcuts.ts';

/** The desktop of this session, if it is one that holds hotkeys itself. */
export async function openDesktopShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  for (const Desktop of [GnomeShortcutManager]) {
    const desktop = new Desktop(env);
    if (await desktop.init()) return desktop;
  }
  return undefined;
}
