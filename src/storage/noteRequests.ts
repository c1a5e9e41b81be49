import type { Handlers } from '../bridge/channels.ts';
import type { noteChannels } from './common/noteChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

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
      if (updated.note) noteChanges.updated(updated.note);
      if (updated.note && updates.participants !== undefined) world.onParticipants(id);
      return updated;
    },
    deleteNote(id) {
      const deleted = notes.deleteNote(id);
      if (deleted.success) noteChanges.deleted(id);
      return deleted;
    },
    searchNotes: notes.searchNotes,
    updateNoteCloudId: notes.updateNoteCloudId,
  } satisfies Handlers<typeof noteChannels>;
}
