import type { DesktopShortcuts } from './desktopShortcuts.ts';
import { openGnomeShortcuts } from './gnomeShortcuts.ts';
import { openHyprlandShortcuts } from './hyprlandShortcuts.ts';
import { openKDEShortcuts } from './kdeShortcuts.ts';

/** The desktop of this session, if it is one that holds hotkeys itself and can be reached. */
export async function openDesktopShortcuts(env: NodeJS.ProcessEnv): Promise<DesktopShortcuts | undefined> {
  return (
    (await openGnomeShortcuts(env)) ?? (await openHyprlandShortcuts(env)) ?? (await openKDEShortcuts(env))
  );
}
