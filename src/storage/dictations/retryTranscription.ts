/*
 * Reads a dictation's recording, has it transcribed and, when text comes back, overwrites the
 * record and tells the windows. The outer function takes what the storage and the engine offer
 * once; the inner one serves each request. Nothing is written to the record before there is text,
 * so a failed try leaves its earlier status and error in place. Errors from transcribing or
 * storing become an answer instead of a rejection.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { Handlers } from '../../bridge/channels.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import type { CorvenaLocalAsrManager } from '../../speech/corvenaLocalAsrManager.ts';
import { transcribeBufferWithCorvena } from '../../speech/transcriptionEndpoint.ts';
import type { audioChannels } from '../common/audioChannels.ts';
import { transcriptionChannels } from '../common/transcriptionChannels.ts';
import type { StorageWorld } from '../storageWorld.ts';

type Retry = Handlers<typeof audioChannels>['retryTranscription'];

/** Turns the recording of a dictation into text once more, mostly because it failed. */
export const retryTranscription =
  (
    { databaseManager: { transcriptions }, audioStorageManager, announce }: StorageWorld,
    engine: Pick<CorvenaLocalAsrManager, 'transcribeAudioBuffer'>,
    env = process.env,
  ): Retry =>
  async (id, { preferredLanguage, remoteTranscriptionUrl, corvenaBaseUrl } = {}) => {
    const audio = audioStorageManager.getAudioBuffer(id);
    if (!audio) return { success: false, error: 'Audio file not found' };
    try {
      // The first address that isn't empty wins, the remote one before the local one before the
      // environment. The language is cut to its first part, so 'pt-BR' is sent as 'pt', and 'auto'
      // sends none.
      const { text, source, model } = await transcribeBufferWithCorvena(
        audio,
        {
          baseUrl: remoteTranscriptionUrl || corvenaBaseUrl || env.CORVENA_API_BASE,
          model: CORVENA_TRANSCRIPTION_MODEL,
          fileName: 'audio.webm',
          contentType: 'audio/webm',
          language: preferredLanguage === 'auto' ? undefined : preferredLanguage?.split('-')[0],
        },
        engine,
      );
      if (!text) return { success: false, error: 'No transcription engine available' };
      transcriptions.updateTranscriptionText(id, text, text);
      // Leaving out the error arguments matters: they default to null, which wipes the message and
      // code of the earlier failure.
      transcriptions.updateTranscriptionStatus(id, 'completed');
      transcriptions.updateTranscriptionAudio(id, {
        hasAudio: 1,
        audioDurationMs: null,
        provider: source,
        model,
      });
      const transcription = transcriptions.getTranscriptionById(id);
      if (transcription) announce(transcriptionChannels.onTranscriptionUpdated, transcription);
      return { success: true, transcription };
    } catch (error) {
      const { message, code } = error as NodeJS.ErrnoException;
      debugLogger.error('Retry transcription failed', { id, error: message, code }, 'audio-storage');
      // With a code, the error's own fields such as `stage` go along to the page. `success` and
      // `error` come last so that no field of the error can replace them.
      return { ...(code && (error as { code: string })), success: false, error: message };
    }
  };
