import { notice, request } from '../../bridge/channels.ts';

export const bootChannels = {
  /** Settings that the running application follows at once. */
  notifyActivationModeChanged: notice<(mode: string) => void>('activation-mode-changed', 1),
  notifyStartMinimizedChanged: notice<(enabled: boolean) => void>('start-minimized-changed', 1),

  /** Only on macOS; elsewhere it fails. */
  checkAccessibilityTrusted: request<() => boolean>('check-accessibility-trusted'),
  getPostMigrationState: request<() => { justMigrated: boolean }>('get-post-migration-state'),
  markBundleMigrated: request<() => void>('mark-bundle-migrated'),
  /** To be reminded at the next start. */
  markBundleMigrationDismissed: request<() => void>('mark-bundle-migration-dismissed'),
};
