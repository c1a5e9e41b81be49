/*
 * Answers the sync channels with the database's own functions, and wraps the final deletions so
 * that the rest of the program hears of them. Each wrapper deletes first and tells others only if
 * a row was really removed; the result goes back unchanged either way.
 */
import type { Handlers } from '../bridge/channels.ts';
import { conversationEvents } from './common/conversationChannels.ts';
import { folderEvents } from './common/folderChannels.ts';
import type { syncChannels } from './common/syncChannels.ts';
import { transcriptionChannels } from './common/transcriptionChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

export function syncRequests(world: StorageWorld) {
  const { announce, noteChanges, noteFiles, afterReply } = world;
  const { sync } = world.databaseManager;
  return {
    ...sync,
    // This and the methods below must stand after the spread, or the plain versions would replace
    // them.
    hardDeleteTranscription(id) {
      const purged = sync.hardDeleteTranscription(id);
      if (purged.success) announce(transcriptionChannels.onTranscriptionDeleted, { id });
      return purged;
    },
    hardDeleteNote(id) {
      const purged = sync.hardDeleteNote(id);
      if (purged.success) noteChanges.deleted(id);
      return purged;
    },
    // The folder's name comes from the result, because its row is gone by then.
    hardDeleteFolder(id) {
      const purged = sync.hardDeleteFolder(id);
      if (purged.success) {
        noteChanges.deletedWithFolder(purged.noteIds);
        announce(folderEvents.deleted, { id });
        afterReply.do('note files', () => noteFiles.deleteFolder(purged.name ?? ''));
      }
      return purged;
    },
    hardDeleteConversation(id) {
      const purged = sync.hardDeleteConversation(id);
      if (purged.success) announce(conversationEvents.deleted, { id });
      return purged;
    },
  } satisfies Handlers<typeof syncChannels>;
}
