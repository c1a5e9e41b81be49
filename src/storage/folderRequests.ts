import type { Handlers } from '../bridge/channels.ts';
import { type folderChannels, folderEvents } from './common/folderChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

export function folderRequests({ databaseManager: { folders }, noteChanges, announce }: StorageWorld) {
  return {
    getFolders: folders.getFolders,
    createFolder(name) {
      const created = folders.createFolder(name);
      if (created.success) announce(folderEvents.created, created.folder);
      return created;
    },
    renameFolder(id, name) {
      const renamed = folders.renameFolder(id, name);
      if (renamed.success) announce(folderEvents.renamed, renamed.folder);
      return renamed;
    },
    deleteFolder(id) {
      const deleted = folders.deleteFolder(id);
      if (deleted.success) {
        noteChanges.deletedWithFolder(deleted.noteIds);
        announce(folderEvents.deleted, { id });
      }
      return deleted;
    },
    getFolderNoteCounts: folders.getFolderNoteCounts,
  } satisfies Handlers<typeof folderChannels>;
}
