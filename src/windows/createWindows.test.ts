/*
 * Starts the whole set of windows as a login would, with a tray icon that at first reports itself
 * unseen. Whether the icon appears later decides if the control panel is opened at all.
 */
import { tmpdir } from 'node:os';
import { afterEach, expect, test, vi } from 'vitest';
import { EnvironmentManager } from '../base/environmentManager.ts';
import { createFakeShell } from '../shell/fake.ts';
import { TelemetryService } from '../telemetry/telemetryService.ts';
import { createWindows } from './createWindows.ts';

afterEach(() => void vi.useRealTimers());

test.each([
  ['waits there when its panel comes after a while', true],
  ['shows its window when no panel comes', false],
])('started at login, to hide behind its tray icon, it %s', async (_, panelComes) => {
  vi.useFakeTimers();
  const shell = createFakeShell();
  shell.app.startsHidden = true;
  // Taken before it is replaced, because the replacement calls it.
  const { createTray } = shell;
  shell.createTray = async (options) => {
    const tray = await createTray(options);
    // Mimics a desktop whose panel isn't running yet: the icon is created, but nobody can see it.
    tray.emit('visibility-changed', false);
    return tray;
  };
  const { start, windowManager } = createWindows(
    shell,
    new EnvironmentManager(tmpdir(), {}),
    new TelemetryService(shell, {}),
  );
  await start();
  await vi.advanceTimersByTimeAsync(5000);
  if (panelComes) shell.trays[0]?.emit('visibility-changed', true);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(windowManager.controlPanelWindow === null).toBe(panelComes);
});
