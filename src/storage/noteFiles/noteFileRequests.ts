import { join } from 'node:path';
import type { Handlers } from '../../bridge/channels.ts';
import type { Shell } from '../../shell/contract.ts';
import type { noteFileChannels } from '../common/noteFileChannels.ts';
import { attempt, type NoteFiles } from './noteFiles.ts';

export function noteFileRequests(
  noteFiles: NoteFiles,
  { app, dialogs, opener }: Pick<Shell, 'app' | 'dialogs' | 'opener'>,
) {
  const { mirror } = noteFiles;
  const defaultPath = join(app.getFolder('userData'), 'notes');
  /** Answers no error: the log has it. */
  const show = async (
    failure: string,
    find: () => Promise<string | null>,
    open: (path: string) => Promise<void>,
  ) => {
    let isThere = false;
    const { success } = await attempt(failure, async () => {
      const path = await find();
      isThere = path !== null;
      if (path !== null) await open(path);
    });
    return { success: success && isThere };
  };
  const rebuild = async (failure: string, path?: string) =>
    noteFiles.isEnabled()
      ? attempt(failure, () => noteFiles.rebuild(path || mirror.getBasePath() || defaultPath))
      : { success: false, error: 'Note files not enabled' };
  return {
    async noteFilesSetEnabled(enabled, customPath, { skipRebuild } = {}) {
      noteFiles.setEnabled(Boolean(enabled));
      if (!enabled) return { success: true };
      const basePath = customPath || defaultPath;
      return attempt('Failed to set note-files enabled', () =>
        skipRebuild ? mirror.init(basePath) : noteFiles.rebuild(basePath),
      );
    },
    noteFilesSetPath: (path) => rebuild('Failed to set note-files path', path),
    noteFilesRebuild: () => rebuild('Failed to rebuild note files'),
    noteFilesGetDefaultPath: () => defaultPath,
    async noteFilesPickFolder() {
      const path = await dialogs.openFolder({});
      return path ? { canceled: false, path } : { canceled: true };
    },
    showNoteFile: (noteId) =>
      show('Failed to show note file', () => mirror.getNotePath(noteId), opener.showInFolder),
    showFolderInExplorer: (name) =>
      show('Failed to show folder', () => mirror.getFolderPath(name), opener.openPath),
  } satisfies Handlers<typeof noteFileChannels>;
}
