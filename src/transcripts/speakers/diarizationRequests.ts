/*
 * Answers the window's requests about the speaker models and the speaker settings. Model requests
 * go to the models object, and a failed download or deletion comes back as an answer with success
 * false instead of a rejection. Download progress is pushed to the asking window as events while
 * its request is still open. The settings of a session are stored first and then handed to the
 * live identifier, so a change also reaches a meeting under way.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { DownloadError } from '../../base/downloadUtils.ts';
import type { Handlers } from '../../bridge/channels.ts';
import { sendEvent } from '../../bridge/sendEvent.ts';
import type { Sender } from '../../shell/contract.ts';
import { type DiarizationDownloadProgress, diarizationChannels } from '../common/diarizationChannels.ts';
import type { DiarizationModels } from './diarizationModels.ts';
import type { LiveSpeakerIdentifier } from './liveSpeakerIdentifier.ts';
import type { SpeakerSettings } from './speakerSettings.ts';

export function diarizationRequests(
  models: DiarizationModels,
  settings: SpeakerSettings,
  identifier: LiveSpeakerIdentifier,
) {
  return {
    async downloadDiarizationModels({ window }) {
      const report = (progress: DiarizationDownloadProgress) =>
        sendEvent(window, diarizationChannels.onDiarizationDownloadProgress, progress);
      try {
        return await models.downloadModels(report);
      } catch (failure) {
        // A failure without a code gets DOWNLOAD_FAILED. The window hears of it both as a progress
        // event and as the answer.
        const { message: error, code = 'DOWNLOAD_FAILED' } = failure as DownloadError;
        report({ type: 'error', error, code });
        return { success: false, error, code };
      }
    },
    getDiarizationModelStatus: () => ({
      available: models.isModelDownloaded(),
      modelsDownloaded: models.isModelDownloaded() && models.has('vad'),
    }),
    async deleteDiarizationModels() {
      try {
        return await models.deleteModels();
      } catch (failure) {
        const { message: error } = failure as Error;
        debugLogger.error('Failed to delete diarization models', { error });
        return { success: false, error };
      }
    },
    cancelDiarizationDownload: () => models.cancelDownload(),
    setSpeakerDiarizationEnabled(enabled) {
      // Only an explicit false turns it off; undefined counts as on.
      settings.speakerDiarizationEnabled = enabled !== false;
      return { success: true };
    },
    setMeetingSessionSpeakerConfig(config) {
      const { enabled } = settings.setSessionConfig(config);
      identifier.setEnabled(enabled);
      identifier.setMaxSpeakers(settings.resolveSessionMaxSpeakers());
      return { success: true };
    },
  } satisfies Handlers<typeof diarizationChannels, Sender>;
}
