/*
 * Runs the dock icon setting against a fake macOS shell for combinations of wish and tray icon,
 * and compares what is shown with what is saved.
 */
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { EnvironmentManager } from '../base/environmentManager.ts';
import type { ShellMac } from '../shell/contract.ts';
import { applyDockIconSetting, DockIcon } from './dockIcon.ts';

test.each<[wanted: boolean, hasTray: boolean, shown: boolean]>([
  [true, true, true],
  [false, true, false],
  [false, false, true],
])('a dock icon wanted %s, with a tray icon %s, is shown: %s', async (wanted, hasTray, shown) => {
  const folder = temporaryFolder();
  let visible: boolean | undefined;
  const mac = {
    showDock: async () => {
      visible = true;
    },
    hideDock: () => {
      visible = false;
    },
  } as ShellMac;
  const settings = new EnvironmentManager(folder, { SHOW_DOCK_ICON: String(wanted) });
  await applyDockIconSetting(settings, new DockIcon(mac), hasTray);
  expect(visible).toBe(shown);
  // The overruled wish is saved as well, so setting and dock agree afterwards.
  expect(settings.getShowDockIcon()).toBe(shown);
});
