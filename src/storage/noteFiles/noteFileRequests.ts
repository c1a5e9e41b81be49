import { join } from 'node:path';
import type { Handlers } from '../../bridge/channels.ts';
import type { Shell } from '../../shell/contract.ts';
import type { noteFileChannels } from '../common/noteFileChannels.ts';
import { attempt, type NoteFiles } from './noteFiles.ts';

const NOT_ENABLED = { success: false, error: 'Note files not enabled' };

export function noteFileRequests(
  noteFiles: NoteFiles,
  { app, dialogs, opener }: Pick<Shell, 'app' | 'dialogs' | 'opener'>,
) {
  const { mirror } = noteFiles;
  const defaultPath = join(app.getFolder('userData'), 'notes');
  const show = async (path: string | null, open: (path: string) => Promise<void>) => {
    if (path === null) return { success: false };
    const { success } = await attempt('Failed to show', () => open(path), { path });
    return { success };
  };
  return {
    async noteFilesSetEnabled(enabled, customPath, { skipRebuild } = {}) {
      noteFiles.setEnabled(Boolean(enabled));
      if (!enabled) return { success: true };
      const basePath = customPath || defaultPath;
      return attempt('Failed to set note-files enabled', () =>
        skipRebuild ? mirror.init(basePath) : noteFiles.rebuild(basePath),
      );
    },
    noteFilesSetPath: async (path) =>
      noteFiles.isEnabled()
        ? attempt('Failed to set note-files path', () => noteFiles.rebuild(path))
        : NOT_ENABLED,
    noteFilesRebuild: async () =>
      noteFiles.isEnabled()
        ? attempt('Failed to rebuild note files', () => noteFiles.rebuild())
        : NOT_ENABLED,
    noteFilesGetDefaultPath: () => defaultPath,
    async noteFilesPickFolder() {
      const path = await dialogs.openFolder({});
      return path ? { canceled: false, path } : { canceled: true };
    },
    showNoteFile: async (noteId) => show(await mirror.getNotePath(noteId), opener.showInFolder),
    showFolderInExplorer: async (name) => show(await mirror.getFolderPath(name), opener.openPath),
  } satisfies Handlers<typeof noteFileChannels>;
}
