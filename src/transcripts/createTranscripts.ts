/*
 * Builds the parts that record and transcribe a meeting and tell its voices apart, and hands back
 * their channels, request handlers and ways to shut down. Sound sent by a page goes to
 * `MeetingSession`, which has the speech engine for the text and the live speakers for the voices;
 * a finished meeting is passed on to background diarization. The parts share single instances of
 * the settings, models and identifier, so the requests and the session work on the same objects.
 */
import { SidecarPidFile } from '../base/sidecarPidFile.ts';
import type { Handlers } from '../bridge/channels.ts';
import type { createMeetings } from '../meetings/createMeetings.ts';
import type { Sender, Shell } from '../shell/contract.ts';
import type { CorvenaLocalAsrManager } from '../speech/corvenaLocalAsrManager.ts';
import type { createStorage } from '../storage/createStorage.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import { diarizationChannels } from './common/diarizationChannels.ts';
import { meetingChannels } from './common/meetingChannels.ts';
import { speakerChannels } from './common/speakerChannels.ts';
import { MeetingSession } from './session/meetingSession.ts';
import { MeetingSystemAudio } from './session/meetingSystemAudio.ts';
import { startOrSkipDiarization } from './speakers/backgroundDiarization.ts';
import { DiarizationManager } from './speakers/diarizationManager.ts';
import { DiarizationModels } from './speakers/diarizationModels.ts';
import { diarizationRequests } from './speakers/diarizationRequests.ts';
import { LiveSpeakerIdentifier } from './speakers/liveSpeakerIdentifier.ts';
import { createLiveSpeakers } from './speakers/liveSpeakers.ts';
import { resolveOneOnOneAttendeeForNote } from './speakers/participants.ts';
import { SpeakerEmbeddings } from './speakers/speakerEmbeddings.ts';
import { SpeakerNaming } from './speakers/speakerNaming.ts';
import { speakerRequests } from './speakers/speakerRequests.ts';
import { SpeakerSettings } from './speakers/speakerSettings.ts';

interface Others {
  engine: CorvenaLocalAsrManager;
  windowManager: WindowManager;
  storage: ReturnType<typeof createStorage>;
  meetings: ReturnType<typeof createMeetings>;
}

/** Makes a transcript of a meeting while it goes on, and finds out who said what. */
export function createTranscripts(shell: Shell, { engine, windowManager, storage, meetings }: Others) {
  const { databaseManager } = storage;
  const settings = new SpeakerSettings();
  const models = new DiarizationModels();
  // A function, so the path is looked up when it is needed rather than now, when the models may
  // not have been downloaded.
  const embeddings = new SpeakerEmbeddings(() => models.getPath('embedding'));
  const pidFile = new SidecarPidFile(shell.app.getFolder('userData'));
  const diarizationManager = new DiarizationManager(models, pidFile);
  // One instance serves the live session, the naming and the requests; a second one would not
  // share its state with them.
  const identifier = new LiveSpeakerIdentifier(models, embeddings);
  const naming = new SpeakerNaming(storage, identifier);
  storage.onParticipants((noteId) => naming.tryAutoLabelOneOnOne(noteId));

  const diarization = { diarizationManager, models, embeddings, databaseManager, settings };
  const session = new MeetingSession({
    // What is said in a meeting can't be said again either.
    engine: { transcribeAudioBuffer: (audio) => engine.transcribeDictation(audio) },
    systemAudio: new MeetingSystemAudio(meetings.systemAudio),
    liveSpeakers: createLiveSpeakers(identifier, databaseManager, settings),
    setUserRecording: (isRecording) =>
      meetings.meetingDetectionEngine.setUserRecording(isRecording, 'meeting'),
    getOneOnOneAttendee: (noteId) => resolveOneOnOneAttendeeForNote(databaseManager, noteId),
    // Not awaited: the end of the meeting doesn't wait for the speakers to be told apart.
    afterMeeting: (meeting) => void startOrSkipDiarization(meeting, diarization),
    // Looked up at each call, so a window opened or closed later is noticed; null becomes
    // undefined.
    getControlPanel: () => windowManager.controlPanel.window ?? undefined,
  });

  return {
    channels: { ...meetingChannels, ...speakerChannels, ...diarizationChannels },
    requests: {
      meetingTranscriptionPrepare: (options) => session.prepare(options),
      meetingTranscriptionStart(options, { window }) {
        // Not awaited, so the start of the meeting doesn't wait for the models.
        models.downloadInBackground(); // who records no meetings never needs them
        return session.start(window, options);
      },
      meetingTranscriptionSend: (audio, source) => session.send(audio, source),
      meetingTranscriptionStop: () => session.stop(),
      meetingTranscriptionCancel: () => session.cancel(),
      ...speakerRequests(databaseManager, naming),
      ...diarizationRequests(models, settings, identifier),
    } satisfies Handlers<typeof meetingChannels, Sender>,
    // Ending the session and shutting down the diarization process are separate: `stop` drops what
    // `abandon` returns, while the entry in `sidecars` passes on the result of `shutdown`.
    stop: () => void session.abandon(),
    sidecars: { diarization: () => diarizationManager.shutdown() },
  };
}
