/*
 * Answers the speech requests that pages send to the main process. Recorded samples and dictations
 * go straight to the local engine, while a file from disk is read here and goes to whichever
 * endpoint the options or the environment name. A file can be transcribed only after the dialog
 * handler has returned its path, which both handlers track in a shared set. Errors in transcribing
 * are logged and returned as results, so the page gets no exception from them.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, extname } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { Failure } from '../bridge/outcome.ts';
import type { ShellDialogs } from '../shell/contract.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from './common/corvenaEndpoints.ts';
import type { speechChannels } from './common/speechChannels.ts';
import type { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';
import { transcribeBufferWithCorvena } from './transcriptionEndpoint.ts';

/**
 * The keys also serve as the filter of the file dialog, so a new format needs just an entry here.
 */
const AUDIO_MIME_TYPES = new Map([
  ['mp3', 'audio/mpeg'],
  ['wav', 'audio/wav'],
  ['m4a', 'audio/mp4'],
  ['webm', 'audio/webm'],
  ['ogg', 'audio/ogg'],
  ['oga', 'audio/ogg'],
  ['flac', 'audio/flac'],
  ['aac', 'audio/aac'],
]);

function failure(what: string, error: unknown): Failure {
  const { message } = error as Error;
  debugLogger.error(what, { error: message });
  return { success: false, error: message };
}

export const speechRequests = (
  engine: Pick<CorvenaLocalAsrManager, 'recordings' | 'transcribeAudioBuffer' | 'transcribeDictation'>,
  dialogs: Pick<ShellDialogs, 'openFiles'>,
  env = process.env,
): Handlers<typeof speechChannels> => {
  /** Those that a person picked in the desktop's own dialog: a page that was taken over could name any. */
  const chosenFiles = new Set<string>();

  return {
    notifyRecordedSamples: (id, samples) => engine.recordings.add(id, samples),
    notifyRecordingOver: (id) => engine.recordings.end(id),
    takeUnfinishedRecordings: () => engine.recordings.takeUnfinished(),

    async transcribeLocalCorvena(request) {
      // Covers a request that is undefined or has no audio. A length of 0 is let through to the
      // engine.
      if (request?.audio?.byteLength === undefined)
        return { success: false, error: 'Audio payload is required' };
      try {
        const { text } = await engine.transcribeDictation(request.audio);
        return { success: true, text, model: request.model || CORVENA_TRANSCRIPTION_MODEL };
      } catch (error) {
        return failure('Local Corvena IPC transcription error', error);
      }
    },

    async transcribeAudioFile(filePath, options = {}) {
      try {
        // Thrown inside the `try`, so that the refusal is logged and returned like any other
        // failure.
        if (!chosenFiles.has(filePath)) throw new Error(`Nobody chose this file: ${filePath}`);
        const { baseUrl, remoteTranscriptionUrl, corvenaBaseUrl, model, language } = options;
        // "talk.OGG" gives "ogg", the form in which the map has its keys.
        const extension = extname(filePath).slice(1).toLowerCase();
        // The `await` is needed: a promise returned without it would reject outside this `try`.
        return await transcribeBufferWithCorvena(
          await readFile(filePath),
          {
            baseUrl: baseUrl || remoteTranscriptionUrl || corvenaBaseUrl || env.CORVENA_API_BASE,
            model: model || CORVENA_TRANSCRIPTION_MODEL,
            fileName: basename(filePath),
            contentType: AUDIO_MIME_TYPES.get(extension) ?? 'audio/mpeg',
            language,
          },
          engine,
        );
      } catch (error) {
        return failure('Audio file transcription error', error);
      }
    },

    async selectAudioFile() {
      const filters = [{ name: 'Audio Files', extensions: [...AUDIO_MIME_TYPES.keys()] }];
      const [filePath] = await dialogs.openFiles({ filters });
      if (!filePath) return { canceled: true };
      // The exact string is remembered for as long as these handlers live, so the page must send
      // the path back unchanged.
      chosenFiles.add(filePath);
      return { canceled: false, filePath };
    },

    // A file that can't be examined gives 0, the same as an empty one.
    getFileSize: async (filePath) => (await stat(filePath).catch(() => undefined))?.size ?? 0,
  };
};
