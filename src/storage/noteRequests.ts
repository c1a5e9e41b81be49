/*
 * Answers the requests about notes. Saving, updating and deleting change the database first and
 * then tell `noteChanges`; the reads and the cloud id go straight to the records.
 */
import type { Handlers } from '../bridge/channels.ts';
import type { noteChannels } from './common/noteChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

export function deleteNoteInternal(
  { databaseManager, noteChanges }: StorageWorld,
  id: number,
): { success: boolean; id: number } {
  const deleted = databaseManager.notes.deleteNote(id);
  // Deleting a note twice announces it once, since the second time no row changes.
  if (deleted.success) noteChanges.deleted(id);
  return deleted;
}

export function noteRequests(world: StorageWorld) {
  const { databaseManager, noteChanges } = world;
  const { notes } = databaseManager;
  return {
    saveNote(title, content, noteType, sourceFile, audioDuration, folderId) {
      const saved = notes.saveNote(title, content, noteType, sourceFile, audioDuration, folderId);
      noteChanges.added(saved.note);
      return saved;
    },
    getNote: notes.getNote,
    getNotes: notes.getNotes,
    updateNote(id, updates) {
      const updated = notes.updateNote(id, updates);
      // An unknown id is a success as well, so the note decides whether there is anything to
      // announce.
      if (updated.note) noteChanges.updated(updated.note);
      // Participants cleared with null don't count here.
      if (updated.note && updates.participants) world.onParticipants(id);
      return updated;
    },
    deleteNote: (id) => deleteNoteInternal(world, id),
    searchNotes: notes.searchNotes,
    updateNoteCloudId: notes.updateNoteCloudId,
  } satisfies Handlers<typeof noteChannels>;
}
