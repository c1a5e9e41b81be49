/*
 * Answers the windows' requests about the notes' Markdown files: switching them on or off,
 * choosing their place, rebuilding, and showing a file or a folder. Work that may fail passes
 * through `attempt`, which logs the error and makes an answer of it. Switching on and rebuilding
 * hand back the error's message, while `show` and the folder picker go through `orElse` and answer
 * the same fallback whatever went wrong.
 */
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
  const show = (failure: string, find: () => Promise<string | null>, open: (path: string) => Promise<void>) =>
    orElse({ success: false }, failure, async () => {
      const path = await find();
      if (path !== null) await open(path);
      return { success: path !== null };
    });
  // Without a path, or with an empty one, the mirror stays where it is; the default serves only
  // until it has a place.
  const rebuild = async (failure: string, path?: string) =>
    noteFiles.isEnabled()
      ? attempt(failure, () => noteFiles.rebuild(path || mirror.getBasePath() || defaultPath))
      : { success: false, error: 'Note files not enabled' };
  return {
    async noteFilesSetEnabled(enabled, customPath, { skipRebuild } = {}) {
      // Set before the work and left on when that fails, so a later rebuild isn't refused as not
      // enabled.
      noteFiles.setEnabled(Boolean(enabled));
      if (!enabled) return { success: true };
      // Unlike `rebuild`, this doesn't ask where the mirror was: no path means the default one.
      const basePath = customPath || defaultPath;
      return attempt('Failed to set note-files enabled', () =>
        skipRebuild ? mirror.init(basePath) : noteFiles.rebuild(basePath),
      );
    },
    noteFilesSetPath: (path) => rebuild('Failed to set note-files path', path),
    noteFilesRebuild: () => rebuild('Failed to rebuild note files'),
    noteFilesGetDefaultPath: () => defaultPath,
    noteFilesPickFolder: () =>
      orElse({ canceled: true }, 'Failed to pick folder', async () => {
        const path = await dialogs.openFolder({});
        return path ? { canceled: false, path } : { canceled: true };
      }),
    showNoteFile: (noteId) =>
      show('Failed to show note file', () => mirror.getNotePath(noteId), opener.showInFolder),
    showFolderInExplorer: (name) =>
      show('Failed to show folder', () => mirror.getFolderPath(name), opener.openPath),
  } satisfies Handlers<typeof noteFileChannels>;
}

/** What the work answers, or that when it fails. The log has the error. */
async function orElse<T>(otherwise: T, failure: string, work: () => Promise<T>): Promise<T> {
  // A throw in `work` skips the assignment below, and so the fallback stands.
  let answer = otherwise;
  await attempt(failure, async () => {
    answer = await work();
  });
  return answer;
}
