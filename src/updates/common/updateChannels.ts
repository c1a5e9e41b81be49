import { eventFirst, type PageSide, request, signal } from '../../bridge/channels.ts';

/** An archive of one version, for one kind of machine. */
export interface UpdateFile {
  /** Beside the manifest, unless it is a whole address. */
  url: string;
  /** In base64. */
  sha512: string;
  size?: number;
}

/** What the feed says of a version. */
export interface UpdateInfo {
  version: string;
  files: UpdateFile[];
  releaseDate?: string;
  releaseNotes?: string | null;
}

export interface UpdateCheckResult extends Partial<UpdateInfo> {
  updateAvailable: boolean;
  /** Why none is offered. */
  message?: string;
}

export interface UpdateStatusResult {
  updateAvailable: boolean;
  updateDownloaded: boolean;
  isDevelopment: boolean;
  startupUpdateChecksEnabled?: boolean;
}

export interface UpdateResult {
  success: boolean;
  message: string;
}

/** In bytes; the total is 0 while nobody knows it. */
export interface UpdateProgress {
  percent: number;
  transferred: number;
  total: number;
}

export const updateChannels = {
  checkForUpdates: request<() => UpdateCheckResult>('check-for-updates'),
  /** Answered when the download is complete. */
  downloadUpdate: request<() => UpdateResult>('download-update'),
  installUpdate: request<() => UpdateResult>('install-update'),
  getAppVersion: request<() => { version: string }>('get-app-version'),
  getUpdateStatus: request<() => UpdateStatusResult>('get-update-status'),
  getUpdateInfo: request<() => UpdateInfo | null>('get-update-info'),
  onCheckingForUpdate: signal('checking-for-update'),
  onUpdateAvailable: eventFirst<UpdateInfo>('update-available'),
  onUpdateNotAvailable: eventFirst<UpdateInfo>('update-not-available'),
  onUpdateDownloadProgress: eventFirst<UpdateProgress>('update-download-progress'),
  onUpdateDownloaded: eventFirst<UpdateInfo>('update-downloaded'),
  /** Never sent: a feed that can't be reached is to alarm nobody. */
  onUpdateError: eventFirst<unknown>('update-error'),
};

declare global {
  interface Bridge extends PageSide<typeof updateChannels> {}
}
