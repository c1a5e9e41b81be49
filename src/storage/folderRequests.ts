/*
 * Carries out folder requests and spreads the news of those that succeed. The record changes
 * first, then the event is announced, and work on the note files is left to afterReply. A refusal
 * goes back as it is, with no event and no work on files.
 */
import type { Handlers } from '../bridge/channels.ts';
import { type folderChannels, folderEvents } from './common/folderChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

export function folderRequests({
  databaseManager: { folders },
  noteChanges,
  noteFiles,
  announce,
  afterReply,
}: StorageWorld) {
  return {
    getFolders: folders.getFolders,
    createFolder(name) {
      const created = folders.createFolder(name);
      if (created.success) {
        announce(folderEvents.created, created.folder);
        // The stored name, which is trimmed, and not the one that was asked for.
        afterReply.do('note files', () => noteFiles.createFolder(created.folder.name));
      }
      return created;
    },
    renameFolder(id, name) {
      // Has to be read before the change, as the record knows only the new name afterwards.
      const oldName = folders.getFolderName(id);
      const renamed = folders.renameFolder(id, name);
      if (renamed.success) {
        announce(folderEvents.renamed, renamed.folder);
        afterReply.do('note files', () => noteFiles.renameFolder(oldName, renamed.folder.name));
      }
      return renamed;
    },
    deleteFolder(id) {
      // Also read beforehand: afterwards the row is gone or carries its tombstone name.
      const name = folders.getFolderName(id);
      const deleted = folders.deleteFolder(id);
      if (deleted.success) {
        // Goes ahead of the folder's own removal, because MarkdownMirror leaves a directory that
        // still holds files.
        noteChanges.deletedWithFolder(deleted.noteIds);
        announce(folderEvents.deleted, { id });
        afterReply.do('note files', () => noteFiles.deleteFolder(name));
      }
      return deleted;
    },
    getFolderNoteCounts: folders.getFolderNoteCounts,
  } satisfies Handlers<typeof folderChannels>;
}
