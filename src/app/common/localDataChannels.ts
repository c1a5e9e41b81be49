import { type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';

/** All that is kept on this machine. */
export const localDataChannels = {
  /** Puts the latest dictations and the ends of the logs on the clipboard, for whoever looks into a problem. */
  copyDebugLogs:
    request<() => { success: true; bytes: number; files: string[]; transcriptionCount: number } | Failure>(
      'copy-debug-logs',
    ),
  /** Deletes it. The application goes on, but keeps nothing more until its next start. */
  cleanupApp: request<() => { success: boolean; message: string; errors: string[] }>('cleanup-app'),
};

declare global {
  interface Bridge extends PageSide<typeof localDataChannels> {}
}
