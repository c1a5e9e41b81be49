import type { ShellWindow, Size, TopLevel, WindowOptions } from '../shell/contract.ts';

/** The capsule needs room at its sides for rim, glow and overshoot; a width of 120 clips it. */
export const DICTATION_PILL_WINDOW: Size = { width: 168, height: 119 };

/** What a page may ask the dictation panel to be; the capsule fits all its states into one size. */
export const WINDOW_SIZES: Record<string, Size> = {
  BASE: DICTATION_PILL_WINDOW,
  WITH_MENU: DICTATION_PILL_WINDOW,
  WITH_TOAST: DICTATION_PILL_WINDOW,
  EXPANDED: DICTATION_PILL_WINDOW,
};

export const CONTROL_PANEL_SIZE: Size = { width: 500, height: 560 };
export const NOTIFICATION_SIZE: Size = { width: 392, height: 92 };
export const TRANSCRIPTION_PREVIEW_SIZE_LIMITS = {
  minWidth: 400,
  defaultWidth: 460,
  maxWidth: 640,
  minHeight: 96,
  defaultHeight: 132,
  maxHeight: 520,
};

/** The page's muted surface, so that the window doesn't flash before the page has drawn. */
const LIGHT_CONTROL_PANEL_BACKGROUND = '#f5f5f5';
const DARK_CONTROL_PANEL_BACKGROUND = '#262626';

export function getControlPanelBackgroundColor(platform: NodeJS.Platform, isDark = false): string {
  if (platform === 'darwin') return '#00000000';
  if (platform === 'win32') return LIGHT_CONTROL_PANEL_BACKGROUND;
  if (platform === 'linux') return isDark ? DARK_CONTROL_PANEL_BACKGROUND : LIGHT_CONTROL_PANEL_BACKGROUND;
  return '#1c1c2e';
}

export type WindowConfig = ReturnType<typeof windowConfig>;

/** How the windows are made on this desktop. */
export function windowConfig(platform = process.platform, env = process.env) {
  const isWayland = platform === 'linux' && env.XDG_SESSION_TYPE === 'wayland';
  const desktop = env.XDG_CURRENT_DESKTOP ?? '';
  const isGnomeWayland = isWayland && /gnome|ubuntu|unity/i.test(desktop);
  const isKdeWayland = isWayland && /kde/i.test(desktop);

  // On Windows anything lower lets the Start menu cover a window that still calls itself topmost.
  const topLevel: TopLevel = platform === 'darwin' || isGnomeWayland ? 'floating' : 'screen-saver';
  const floatingKind = (isNormal: boolean): WindowOptions['kind'] => {
    if (platform === 'darwin') return 'panel';
    return platform === 'linux' && !isNormal ? 'toolbar' : 'normal';
  };
  const floating = {
    frame: false,
    transparent: true,
    topLevel,
    resizable: false,
    show: false,
    inTaskbar: false,
    focusable: false,
    onAllWorkspaces: platform !== 'win32',
    shadow: false,
    kind: floatingKind(isKdeWayland),
  } satisfies Partial<WindowOptions>;

  return {
    topLevel,
    /** Its page keeps its pace while hidden, so that animation and drawing context survive sleep. */
    MAIN_WINDOW_CONFIG: {
      ...floating,
      ...DICTATION_PILL_WINDOW,
      title: 'Vorlen',
      backgroundColor: '#00000000',
      fullScreenable: false,
      kind: floatingKind(isGnomeWayland || isKdeWayland),
      unthrottled: true,
      mac: { acceptsFirstMouse: true },
    } satisfies WindowOptions,
    /** Frameless: its page draws the window controls, except on macOS. */
    CONTROL_PANEL_CONFIG: {
      ...CONTROL_PANEL_SIZE,
      minHeight: 360,
      title: 'Vorlen',
      frame: false,
      transparent: platform === 'darwin',
      resizable: false,
      maximizable: false,
      fullScreenable: false,
      show: false,
      unthrottled: true,
      mac: { titleBar: 'hidden-inset', trafficLights: { x: 8, y: 8 }, material: 'under-window' },
    } satisfies WindowOptions,
    NOTIFICATION_WINDOW_CONFIG: { ...floating, ...NOTIFICATION_SIZE } satisfies WindowOptions,
    TRANSCRIPTION_PREVIEW_CONFIG: {
      ...floating,
      width: TRANSCRIPTION_PREVIEW_SIZE_LIMITS.defaultWidth,
      height: TRANSCRIPTION_PREVIEW_SIZE_LIMITS.defaultHeight,
      mac: { acceptsFirstMouse: true },
    } satisfies WindowOptions,
  };
}

/** Puts a floating window above the others again; shells forget it when they restack. */
export function setupAlwaysOnTop(window: ShellWindow, topLevel: TopLevel, platform = process.platform): void {
  window.setTopLevel(topLevel);
  if (platform === 'darwin') window.setOnAllWorkspaces(true);
}
