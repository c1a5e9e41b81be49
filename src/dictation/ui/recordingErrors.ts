import type { ParseKeys, TFunction } from 'i18next';

/** What went wrong, in words for people. */
export interface RecordingError {
  title: string;
  description?: string;
  code?: string;
  /** The translation of the description. */
  messageKey?: ParseKeys;
}

const denied: RecordingError = {
  title: 'Microphone Access Denied',
  description: 'Please grant microphone permission in your system settings and try again.',
};
const missing: RecordingError = {
  title: 'No Microphone Found',
  description: 'No microphone was detected. Please connect a microphone and try again.',
};
const inUse: RecordingError = {
  title: 'Microphone In Use',
  description: 'The microphone is being used by another application. Please close other apps and try again.',
};
/** Web views differ in their words, older ones above all. */
const microphoneErrors: Record<string, RecordingError> = {
  NotAllowedError: denied,
  PermissionDeniedError: denied,
  NotFoundError: missing,
  DevicesNotFoundError: missing,
  OverconstrainedError: missing, // WebKit, also when there is no microphone at all
  NotReadableError: inUse,
  TrackStartError: inUse,
};

export const toMicrophoneError = ({ name, message }: Error): RecordingError =>
  microphoneErrors[name] ?? {
    title: 'Recording Error',
    description: `Failed to access microphone: ${message}`,
  };

const titleKeys: Record<string, ParseKeys> = {
  AUTH_EXPIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  AUTH_REQUIRED: 'hooks.audioRecording.errorTitles.sessionExpired',
  OFFLINE: 'hooks.audioRecording.errorTitles.offline',
  LIMIT_REACHED: 'hooks.audioRecording.errorTitles.dailyLimitReached',
};

export function getRecordingErrorTitle({ code = '', title }: RecordingError, t: TFunction): string {
  if (code === 'NETWORK_ERROR') return t(title as ParseKeys);
  const key = titleKeys[code];
  return key ? t(key) : title;
}

export const getRecordingErrorDescription = (error: RecordingError, t: TFunction): string =>
  error.messageKey ? t(error.messageKey) : (error.description ?? '');
