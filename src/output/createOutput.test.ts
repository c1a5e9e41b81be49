/*
 * Checks that createOutput hooks the capture of the paste target to the hotkey on macOS, with the
 * capture itself mocked.
 */
import { expect, test, vi } from 'vitest';
import type { ShellMac } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { WindowManager } from '../windows/windowManager.ts';
import { createOutput } from './createOutput.ts';
import { MacPasteTarget } from './mac/macPasteTarget.ts';

test('on macOS each press takes the application in front as the target, but never the panel', () => {
  const capture = vi.spyOn(MacPasteTarget.prototype, 'captureTargetPid').mockResolvedValue();
  const shell = createFakeShell({ mac: {} as ShellMac });
  const windowManager = new WindowManager(shell);
  const panel = shell.windows.create({ width: 100, height: 100 });
  windowManager.dictationPanel.window = panel;
  const onPress = vi.fn<(listener: () => void) => void>();
  createOutput(shell, windowManager, { isSeenByWindows: () => false, onPress });
  // Runs the listener that createOutput handed to onPress, as the hotkey would. The focus is
  // looked up at each press, so the same listener does nothing first and captures twice after the
  // blur.
  const press = () => onPress.mock.lastCall?.[0]();

  panel.focus();
  press();
  expect(capture).not.toHaveBeenCalled();
  panel.blur();
  press();
  press();
  expect(capture).toHaveBeenCalledTimes(2);
});
