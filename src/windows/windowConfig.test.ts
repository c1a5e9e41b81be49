/*
 * Checks how platform and session variables decide the level and kind of floating windows, and the
 * control panel's first background colour.
 */
import { expect, test } from 'vitest';
import { getControlPanelBackgroundColor, windowConfig } from './windowConfig.ts';

const wayland = (desktop: string) => ({ XDG_SESSION_TYPE: 'wayland', XDG_CURRENT_DESKTOP: desktop });

// On Wayland, GNOME makes only the dictation panel a normal window, while KDE makes the
// notification one too. The name is matched anywhere in the variable, so "ubuntu:GNOME" counts.
test.each([
  ['darwin', {}, 'floating', 'panel', 'panel'],
  ['win32', {}, 'screen-saver', 'normal', 'normal'],
  ['linux', { XDG_CURRENT_DESKTOP: 'GNOME' }, 'screen-saver', 'toolbar', 'toolbar'],
  ['linux', wayland('ubuntu:GNOME'), 'floating', 'normal', 'toolbar'],
  ['linux', wayland('KDE'), 'screen-saver', 'normal', 'normal'],
] as const)('on %s with %o floating windows are %s', (platform, env, topLevel, panelKind, otherKind) => {
  const config = windowConfig(platform, env);
  expect(config.MAIN_WINDOW_CONFIG).toMatchObject({ topLevel, kind: panelKind });
  expect(config.NOTIFICATION_WINDOW_CONFIG).toMatchObject({ topLevel, kind: otherKind });
});

test('only Linux has a dark control panel before its page has drawn', () => {
  // All three ask for dark; macOS stays transparent and Windows light.
  const dark = (['darwin', 'win32', 'linux'] as const).map((name) =>
    getControlPanelBackgroundColor(name, true),
  );
  expect(dark).toEqual(['#00000000', '#f5f5f5', '#262626']);
});
