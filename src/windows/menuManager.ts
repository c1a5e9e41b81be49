/*
 * Builds menus as plain data and hands them to the shell. Small helpers make single items and
 * groups, larger ones join these into whole menus, and the two exported functions pick by platform
 * what to install. Translated labels are looked up while a menu is being built, so after a change
 * of language both functions have to run again. On macOS both go to the application menu;
 * elsewhere the control panel's menu belongs to its own window.
 */
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { MenuItem, Shell, ShellWindow, StandardItem } from '../shell/contract.ts';

const PROJECT_PAGE = 'https://vorlen.example/';

/**
 * The item builders take these callbacks off their object and pass them on bare, so an
 * implementation must not rely on `this`.
 */
export interface MenuActions {
  openSettings(): void;
  checkForUpdates(): void;
  quit(): void;
}

/**
 * One shared object stands in many places, so nothing may change it after a menu is built.
 */
const separator: MenuItem = { kind: 'separator' };
const standard = (item: StandardItem, label?: string): MenuItem => ({ kind: 'standard', item, label });
const menu = (label: string, ...items: MenuItem[]): MenuItem => ({ kind: 'submenu', label, items });

/** A null separates two groups. */
const group = (...items: (StandardItem | null)[]): MenuItem[] =>
  items.map((item) => (item ? standard(item) : separator));

const settingsItem = ({ openSettings }: MenuActions, accelerator: string): MenuItem => ({
  kind: 'action',
  label: i18nMain.t('menu.settings'),
  accelerator,
  run: openSettings,
});

const updateItem = ({ checkForUpdates }: MenuActions): MenuItem => ({
  kind: 'action',
  label: i18nMain.t('menu.checkForUpdates'),
  run: checkForUpdates,
});

/**
 * The trailing null in the first group divides reloading from zooming: four entries and then five,
 * nine in all.
 */
const viewMenu = () =>
  menu(
    'View',
    ...group('reload', 'force-reload', 'toggle-developer-tools', null),
    ...group('reset-zoom', 'zoom-in', 'zoom-out', null, 'toggle-full-screen'),
  );

const macAppMenu = (actions: MenuActions) =>
  menu(
    i18nMain.t('menu.appLabel'),
    ...group('about', null),
    settingsItem(actions, 'Command+,'),
    separator,
    updateItem(actions),
    separator,
    ...group('services', null, 'hide', 'hide-others', 'unhide', null),
    standard('quit', i18nMain.t('menu.quit')),
  );

/** What people find without a window: on macOS a menu bar, on Linux an entry in the desktop's own menu. */
export function setupMainMenu(shell: Shell, actions: MenuActions, platform: NodeJS.Platform): void {
  // Windows matches neither branch and gets nothing here.
  if (platform === 'darwin') shell.menus.setApplicationMenu([macAppMenu(actions)]);
  if (platform === 'linux') {
    // Not awaited: a desktop that refuses the entry costs a warning and doesn't hold up the start.
    shell.app.enterMenu(i18nMain.t('menu.quit')).catch((error) => {
      debugLogger.warn('The desktop does not list the application', { error }, 'window');
    });
  }
}

export function setupControlPanelMenu(
  shell: Shell,
  window: ShellWindow,
  actions: MenuActions,
  platform: NodeJS.Platform,
): void {
  if (platform !== 'darwin') {
    window.setMenu([
      menu(
        i18nMain.t('menu.file'),
        settingsItem(actions, 'Ctrl+,'),
        separator,
        updateItem(actions),
        separator,
        standard('close', i18nMain.t('menu.closeWindow')),
        { kind: 'action', label: i18nMain.t('menu.quit'), accelerator: 'Ctrl+Q', run: actions.quit },
      ),
      menu('Edit', ...group('undo', 'redo', null, 'cut', 'copy', 'paste', null, 'select-all')),
      viewMenu(),
    ]);
    return;
  }
  // The list is complete in itself and so repeats the app menu; the window passed in plays no part
  // on macOS.
  shell.menus.setApplicationMenu([
    macAppMenu(actions),
    menu(
      'Edit',
      ...group(
        'undo',
        'redo',
        null,
        'cut',
        'copy',
        'paste',
        'paste-and-match-style',
        'delete',
        'select-all',
        null,
      ),
      menu(i18nMain.t('menu.speech'), ...group('start-speaking', 'stop-speaking')),
    ),
    viewMenu(),
    menu('Window', ...group('minimize', 'close', null, 'front', null, 'window-list')),
    menu(i18nMain.t('menu.help'), {
      kind: 'action',
      label: i18nMain.t('menu.learnMore'),
      run: () => void shell.opener.openAddress(PROJECT_PAGE),
    }),
  ]);
}
