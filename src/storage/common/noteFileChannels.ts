/*
 * Declares the requests that switch note files on or off, set their path, rebuild them and show
 * them, and merges these into the global Bridge type.
 */
import { type PageSide, request } from '../../bridge/channels.ts';

type Done = { success: boolean; error?: string };

/**
 * The number after a channel name counts the parameters, optional ones too: three for
 * noteFilesSetEnabled.
 */
export const noteFileChannels = {
  noteFilesSetEnabled: request<
    (enabled: boolean, customPath?: string, options?: { skipRebuild?: boolean }) => Done
  >('note-files-set-enabled', 3),
  noteFilesSetPath: request<(path: string) => Done>('note-files-set-path', 1),
  noteFilesRebuild: request<() => Done>('note-files-rebuild'),
  noteFilesGetDefaultPath: request<() => string>('note-files-get-default-path'),
  noteFilesPickFolder: request<() => { canceled: boolean; path?: string }>('note-files-pick-folder'),
  showNoteFile: request<(noteId: number) => { success: boolean }>('show-note-file', 1),
  showFolderInExplorer: request<(folderName: string) => { success: boolean }>('show-folder-in-explorer', 1),
};

declare global {
  interface Bridge extends PageSide<typeof noteFileChannels> {}
}
