/*
 * Answers requests about dictations by combining the stored records, the audio files kept beside
 * them and the events that announce a change. Reads go straight to the records. Saving, deleting
 * and clearing change the records and then announce the result. Deleting one takes the audio
 * first, clearing all takes it last.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { Handlers } from '../../bridge/channels.ts';
import { transcriptionChannels } from '../common/transcriptionChannels.ts';
import type { StorageWorld } from '../storageWorld.ts';

/** Its recording goes first, whatever becomes of the record. */
export function deleteTranscriptionInternal(
  { databaseManager, audioStorageManager, announce }: StorageWorld,
  id: number,
): { success: boolean; id: number } {
  audioStorageManager.deleteAudio(id);
  const deleted = databaseManager.transcriptions.deleteTranscription(id);
  // An id that is unknown or already deleted gives success false, and then nothing is announced.
  if (deleted.success) announce(transcriptionChannels.onTranscriptionDeleted, { id });
  return deleted;
}

export function transcriptionRequests(world: StorageWorld) {
  const { audioStorageManager, announce } = world;
  const { transcriptions } = world.databaseManager;
  return {
    saveTranscription(text, rawText, options) {
      const saved = transcriptions.saveTranscription(text, rawText, options);
      announce(transcriptionChannels.onTranscriptionAdded, saved.transcription);
      return saved;
    },
    getTranscriptions: transcriptions.getTranscriptions,
    getTranscriptionById: transcriptions.getTranscriptionById,
    updateTranscriptionText(id, text, rawText) {
      try {
        const { success } = transcriptions.updateTranscriptionText(id, text, rawText);
        // Read back after the update so the caller gets the row as it is now stored. An id without
        // a record gives null here.
        return { success, transcription: transcriptions.getTranscriptionById(id) };
      } catch (error) {
        // A failure becomes an answer here, whereas one in clearTranscriptions reaches the caller
        // as an exception.
        const { message } = error as Error;
        debugLogger.error('Failed to update transcription text', { id, error: message }, 'audio-storage');
        return { success: false, error: message };
      }
    },
    deleteTranscription: (id) => deleteTranscriptionInternal(world, id),
    clearTranscriptions() {
      const { cleared, success } = transcriptions.clearTranscriptions();
      audioStorageManager.deleteAllAudio(); // not before: the records may fail to go, and would have lost theirs
      announce(transcriptionChannels.onTranscriptionsCleared, { cleared });
      return { cleared, success };
    },
  } satisfies Handlers<typeof transcriptionChannels>;
}
