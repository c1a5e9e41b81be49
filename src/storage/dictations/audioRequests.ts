/*
 * Answers the page's requests about recordings by changing the files first and the records after,
 * so that a record doesn't lose its flag while its file is still there. The file side reports
 * failure in its result, and the records are touched only on success. Deleting everything is the
 * exception: some files may stay, so the folder is read again to decide which flags to clear.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { Handlers } from '../../bridge/channels.ts';
import type { ShellOpener } from '../../shell/contract.ts';
import type { audioChannels } from '../common/audioChannels.ts';
import { transcriptionChannels } from '../common/transcriptionChannels.ts';
import type { StorageWorld } from '../storageWorld.ts';
import { NO_AUDIO } from './transcriptionRecords.ts';

/** Only the recording; its text stays. */
export function deleteTranscriptionAudio(
  { databaseManager, audioStorageManager }: Pick<StorageWorld, 'databaseManager' | 'audioStorageManager'>,
  id: number,
): { success: boolean } {
  const deleted = audioStorageManager.deleteAudio(id);
  if (deleted.success) databaseManager.transcriptions.updateTranscriptionAudio(id, NO_AUDIO);
  return deleted;
}

export function audioRequests(world: StorageWorld, opener: Pick<ShellOpener, 'showInFolder'>) {
  const { audioStorageManager, announce } = world;
  const { transcriptions } = world.databaseManager;
  return {
    async saveTranscriptionAudio(id, audio, { durationMs = 0, provider, model } = {}) {
      // The timestamp goes into the file name. An id without a record gives undefined, and the
      // recording is saved under the id alone.
      const saved = audioStorageManager.saveAudio(
        id,
        audio,
        transcriptions.getTranscriptionById(id)?.timestamp,
      );
      if (saved.success) {
        // A duration of 0, of less than half a millisecond or NaN ends as null, so 0 is never
        // stored; 1200.4 becomes 1200.
        transcriptions.updateTranscriptionAudio(id, {
          hasAudio: 1,
          audioDurationMs: Math.round(durationMs) || null,
          provider: provider || null,
          model: model || null,
        });
      }
      // Read again after the update, so that the windows get the new audio columns. It is
      // announced even when saving failed, as long as the record exists.
      const transcription = transcriptions.getTranscriptionById(id);
      // Whoever asked for this counts on the windows to know it.
      if (transcription) await announce(transcriptionChannels.onTranscriptionUpdated, transcription);
      return saved;
    },
    getAudioPath: (id) => audioStorageManager.getAudioPath(id),
    async showAudioInFolder(id) {
      const path = audioStorageManager.getAudioPath(id);
      if (path) await opener.showInFolder(path);
      return { success: path !== null };
    },
    getAudioBuffer: (id) => audioStorageManager.getAudioBuffer(id),
    deleteTranscriptionAudio: (id) => deleteTranscriptionAudio(world, id),
    getAudioStorageUsage: () => audioStorageManager.getStorageUsage(),
    deleteAllAudio() {
      const { deleted } = audioStorageManager.deleteAllAudio();
      // The files are gone by now whatever happens to the records, so an error here is only logged
      // and the count still goes back.
      try {
        transcriptions.clearAudioFlags(audioStorageManager.withoutAudio(transcriptions.getIdsWithAudio()));
      } catch (error) {
        debugLogger.error('Failed to clear audio flags after delete-all', { error }, 'audio-storage');
      }
      return { deleted };
    },
  } satisfies Omit<Handlers<typeof audioChannels>, 'retryTranscription'>;
}
