import type { UiLanguage } from '../../base/common/uiLanguage.ts';
import { notice, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure, Outcome } from '../../bridge/outcome.ts';

type ActivationMode = 'tap' | 'push';

interface PageLogEntry {
  level: string;
  message: string;
  meta?: unknown;
  scope?: string;
  source?: string;
}

export interface DebugState {
  /** Whether lines of level debug are written. */
  enabled: boolean;
  logPath: string | null;
  logLevel: string;
}

/** The application as a whole: its settings, its log, its end. */
export const appChannels = {
  appQuit: request<() => void>('app-quit'),
  openExternal: request<(url: string) => Outcome>('open-external', 1),
  /** A notification of the desktop, for pages that can't show one of their own. */
  showNotice: notice<(title: string, text: string) => void>('show-notice', 2),

  getUiLanguage: request<() => UiLanguage>('get-ui-language'),
  /** Only keeps it for the next start. */
  saveUiLanguage: request<(language: string) => { success: true; language: UiLanguage }>(
    'save-ui-language',
    1,
  ),
  /** Keeps it and changes to it. */
  setUiLanguage: request<(language: string) => { success: true; language: UiLanguage }>('set-ui-language', 1),
  getDictationKey: request<() => string>('get-dictation-key'),
  /** Only keeps it; the key that is registered stays. */
  saveDictationKey: request<(key: string) => { success: true }>('save-dictation-key', 1),
  getActivationMode: request<() => ActivationMode>('get-activation-mode'),
  saveActivationMode: request<(mode: ActivationMode) => { success: true }>('save-activation-mode', 1),
  getShowDockIcon: request<() => boolean>('get-show-dock-icon'),
  setShowDockIcon: request<(enabled: boolean) => { success: true; visible: boolean }>(
    'set-show-dock-icon',
    1,
  ),
  saveRuntimeConfigToEnv: request<() => { success: true; path: string }>('save-runtime-config-to-env'),
  notifyStartMinimizedChanged: notice<(enabled: boolean) => void>('start-minimized-changed', 1),
  getAutoStartEnabled: request<() => boolean>('get-auto-start-enabled'),
  setAutoStartEnabled: request<(enabled: boolean) => Outcome>('set-auto-start-enabled', 1),

  getPostMigrationState: request<() => { justMigrated: boolean }>('get-post-migration-state'),
  markBundleMigrated: request<() => void>('mark-bundle-migrated'),
  /** To be reminded at the next start. */
  markBundleMigrationDismissed: request<() => void>('mark-bundle-migration-dismissed'),

  getLogLevel: request<() => string>('get-log-level'),
  log: request<(entry: PageLogEntry) => { success: true }>('app-log', 1),
  getDebugState: request<() => DebugState>('get-debug-state'),
  setDebugLogging: request<(enabled: boolean) => ({ success: true } & DebugState) | Failure>(
    'set-debug-logging',
    1,
  ),
  openLogsFolder: request<() => Outcome>('open-logs-folder'),
};

declare global {
  interface Bridge extends PageSide<typeof appChannels> {}
}
