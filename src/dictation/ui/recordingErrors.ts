import type { ParseKeys, TFunction } from 'i18next';
import { CHOSEN_IS_GONE } from './microphone.ts';

/** What went wrong. The statistics know it by its code or this title, people by the translations. */
export interface RecordingError {
  title: keyof typeof texts;
  code?: string;
  /** In the words of whatever failed. */
  description?: string;
  /** A translation that tells more than the title's own. */
  messageKey?: ParseKeys;
}

/** A short message to the user. */
export interface Notice {
  title: string;
  description: string;
}
export type Notify = (notice: Notice) => void;

const texts = {
  'Microphone Access Denied': {
    title: 'hooks.permissions.titles.microphonePermissionRequired',
    description: 'systemSettings.microphone',
  },
  'No Microphone Found': {
    title: 'hooks.permissions.titles.microphoneUnavailable',
    description: 'hooks.audioRecording.errorDescriptions.noMicrophone',
  },
  'Chosen Microphone Gone': {
    title: 'hooks.permissions.titles.microphoneUnavailable',
    description: 'hooks.audioRecording.errorDescriptions.chosenMicrophoneGone',
  },
  'Microphone In Use': {
    title: 'hooks.permissions.titles.microphoneUnavailable',
    description: 'hooks.audioRecording.errorDescriptions.microphoneInUse',
  },
  'Recording Error': {
    title: 'hooks.permissions.titles.microphoneUnavailable',
    description: 'hooks.permissions.micErrors.unknown',
  },
  'Transcription Error': {
    title: 'hooks.audioRecording.errorTitles.transcriptionFailed',
    description: 'hooks.audioRecording.errorDescriptions.transcriptionFailed',
  },
  'Paste Error': {
    title: 'hooks.clipboard.pasteFailed.title',
    description: 'hooks.clipboard.pasteFailed.description',
  },
} satisfies Record<string, Record<'title' | 'description', ParseKeys>>;

/** Web views differ in their words, older ones above all. */
const microphoneErrors: Record<string, RecordingError['title']> = {
  NotAllowedError: 'Microphone Access Denied',
  PermissionDeniedError: 'Microphone Access Denied',
  NotFoundError: 'No Microphone Found',
  DevicesNotFoundError: 'No Microphone Found',
  OverconstrainedError: 'No Microphone Found', // WebKit, also when there is no microphone at all
  [CHOSEN_IS_GONE]: 'Chosen Microphone Gone',
  NotReadableError: 'Microphone In Use',
  TrackStartError: 'Microphone In Use',
};

export const toMicrophoneError = ({ name, message }: Error): RecordingError => ({
  title: microphoneErrors[name] ?? 'Recording Error',
  description: message,
});

/** Some codes tell more. */
const titlesByCode: Record<string, ParseKeys> = {
  AUTH_EXPIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  AUTH_REQUIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  OFFLINE: 'hooks.audioRecording.errorTitles.offline',
  LIMIT_REACHED: 'hooks.audioRecording.errorTitles.dailyLimitReached',
};

export const getRecordingErrorTitle = ({ code = '', title }: RecordingError, t: TFunction): string =>
  t(titlesByCode[code] ?? texts[title].title);

export const getRecordingErrorDescription = (
  { title, description: error = '', messageKey = texts[title].description }: RecordingError,
  t: TFunction,
): string => t(messageKey, { error });

export const toNotice = (error: RecordingError, t: TFunction): Notice => ({
  title: getRecordingErrorTitle(error, t),
  description: getRecordingErrorDescription(error, t),
});
