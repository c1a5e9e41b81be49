/*
 * Puts the storage together: it opens the database and the audio store, builds the note files, the
 * search and the CLI bridge on them, and returns the channels with the handlers that answer them.
 * The parts share one world object, through which handlers reach the database, announce changes
 * and pass note changes on to the followers. Audio cleanup begins at once, but the search and the
 * CLI bridge wait for start().
 */
import { debugLogger } from '../base/debugLogger.ts';
import type { SecretCrypto } from '../base/secretCrypto.ts';
import type { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { Announce } from '../bridge/sendEvent.ts';
import type { Shell } from '../shell/contract.ts';
import type { CorvenaLocalAsrManager } from '../speech/corvenaLocalAsrManager.ts';
import { actionRequests } from './actionRequests.ts';
import { AfterReply } from './afterReply.ts';
import { CliBridge } from './cliBridge/cliBridge.ts';
import { cliRoutes } from './cliBridge/cliRoutes.ts';
import { actionChannels } from './common/actionChannels.ts';
import { audioChannels } from './common/audioChannels.ts';
import { conversationChannels } from './common/conversationChannels.ts';
import { exportChannels } from './common/exportChannels.ts';
import { folderChannels } from './common/folderChannels.ts';
import { noteChannels } from './common/noteChannels.ts';
import { noteFileChannels } from './common/noteFileChannels.ts';
import { searchChannels } from './common/searchChannels.ts';
import { syncChannels } from './common/syncChannels.ts';
import { transcriptionChannels } from './common/transcriptionChannels.ts';
import { conversationRequests } from './conversations/conversationRequests.ts';
import { DatabaseManager } from './databaseManager.ts';
import { audioRequests } from './dictations/audioRequests.ts';
import { AudioStorageManager } from './dictations/audioStorageManager.ts';
import { retryTranscription } from './dictations/retryTranscription.ts';
import { transcriptionRequests } from './dictations/transcriptionRequests.ts';
import { exportRequests } from './exportRequests.ts';
import { folderRequests } from './folderRequests.ts';
import { noteChanges } from './noteChanges.ts';
import { noteFileRequests } from './noteFiles/noteFileRequests.ts';
import { createNoteFiles } from './noteFiles/noteFiles.ts';
import { noteRequests } from './noteRequests.ts';
import { createSearch } from './search/createSearch.ts';
import type { StorageWorld } from './storageWorld.ts';
import { syncRequests } from './syncRequests.ts';
import type { TranscriptFormats } from './transcriptFormats.ts';

const AUDIO_RETENTION_DAYS = 30;
/**
 * Six hours, or 21,600,000 ms.
 */
const AUDIO_CLEANUP_MS = 6 * 3_600_000;

/** Keeps what was dictated, noted and asked. */
export function createStorage(
  shell: Shell,
  ipcHandlers: IPCHandlers,
  engine: Pick<CorvenaLocalAsrManager, 'transcribeAudioBuffer'>,
  secretCrypto: SecretCrypto,
  transcriptFormats: TranscriptFormats,
) {
  const userData = shell.app.getFolder('userData');
  const databaseManager = new DatabaseManager(userData, secretCrypto);
  const audioStorageManager = new AudioStorageManager(userData);
  const cleanUpAudio = () =>
    audioStorageManager.cleanupExpiredAudio(AUDIO_RETENTION_DAYS, databaseManager.transcriptions);
  // The interval first fires after six hours, so without this call an application that is closed
  // sooner would never clean up.
  cleanUpAudio();
  // unref keeps this timer from holding the process open by itself.
  setInterval(cleanUpAudio, AUDIO_CLEANUP_MS).unref();

  const afterReply = new AfterReply();
  // Hands the broadcast to afterReply under the name of its channel, rather than calling
  // broadcastToWindows directly.
  const announce: Announce = (row, ...payload) =>
    afterReply.do(row.channel, () => ipcHandlers.broadcastToWindows(row, ...payload));
  const noteFiles = createNoteFiles(databaseManager, transcriptFormats);
  // Progress goes straight to the windows and not through announce: the reindex request answers
  // only when all is done, and progress is of use before that.
  const search = createSearch(databaseManager, userData, (done, total) =>
    ipcHandlers.broadcastToWindows(searchChannels.onSemanticReindexProgress, { done, total }),
  );
  // Built after noteFiles and search, because noteChanges takes a follower from each of them.
  const world: StorageWorld = {
    databaseManager,
    audioStorageManager,
    afterReply,
    announce,
    noteChanges: noteChanges(announce, afterReply, [noteFiles.follower, search.noteFollower]),
    noteFiles,
    // Does nothing until a listener is set, so it can be called at any time.
    onParticipants: () => {},
  };
  const cliBridge = new CliBridge(cliRoutes(world), shell.app.getFolder('home'));
  return {
    databaseManager,
    audioStorageManager,
    afterReply,
    noteChanges: world.noteChanges,
    /** Calls this when a window has told who was in the meeting of a note. */
    onParticipants(listener: (noteId: number) => void) {
      // Replaces the function on the shared world, so there is one listener at a time and a second
      // call displaces the first. Code that uses it has to read it from world when calling; a copy
      // taken earlier would remain the empty function.
      world.onParticipants = listener;
    },
    channels: {
      ...transcriptionChannels,
      ...audioChannels,
      ...noteChannels,
      ...folderChannels,
      ...noteFileChannels,
      ...exportChannels,
      ...actionChannels,
      ...conversationChannels,
      ...searchChannels,
      ...syncChannels,
    },
    requests: {
      ...transcriptionRequests(world),
      ...audioRequests(world, shell.opener),
      retryTranscription: retryTranscription(world, engine),
      ...noteRequests(world),
      ...folderRequests(world),
      ...noteFileRequests(noteFiles, shell),
      ...exportRequests(databaseManager, transcriptFormats, shell.dialogs),
      ...actionRequests(world),
      ...conversationRequests(databaseManager, search.conversationFollower),
      ...search.requests,
      ...syncRequests(world),
    },
    start() {
      // Stands before the check for Windows, whose early return would otherwise skip the search as
      // well. It isn't awaited, so the bridge doesn't wait for it.
      void search.start();
      // Only the exact value "1" opts in; "true" leaves the bridge off. Other platforms don't look
      // at the variable.
      if (process.platform === 'win32' && process.env.VORLEN_CLI_BRIDGE !== '1') {
        // A program that listens makes Windows ask whether it may.
        debugLogger.info('CLI bridge disabled on Windows (set VORLEN_CLI_BRIDGE=1 to opt in)');
        return;
      }
      // A bridge that can't start is logged and nothing more, so the rest of the storage goes on
      // without it.
      cliBridge
        .start()
        .catch((error) => debugLogger.error('CLI bridge failed to start', { error }, 'cli-bridge'));
    },
    // Stops the CLI bridge alone. The sidecars below have their own endings: storage waits for
    // afterReply first and for the mirror of the note files second, and qdrant is ended by the
    // search.
    stop: () => cliBridge.stop(),
    sidecars: { storage: () => afterReply.done().then(noteFiles.mirror.done), qdrant: search.stop },
  };
}
