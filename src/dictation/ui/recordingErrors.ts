import type { TFunction } from 'i18next';

/** What went wrong, in words for people. */
export interface RecordingError {
  title: string;
  description?: string;
  code?: string;
  /** The translation of the description. */
  messageKey?: string;
}

const noMicrophone: RecordingError = {
  title: 'No Microphone Found',
  description: 'No microphone was detected. Please connect a microphone and try again.',
};
const microphoneErrors: Record<string, RecordingError> = {
  NotAllowedError: {
    title: 'Microphone Access Denied',
    description: 'Please grant microphone permission in your system settings and try again.',
  },
  NotFoundError: noMicrophone,
  // WebKit's word for a device that isn't there, also when there is none at all.
  OverconstrainedError: noMicrophone,
  NotReadableError: {
    title: 'Microphone In Use',
    description:
      'The microphone is being used by another application. Please close other apps and try again.',
  },
};

export const toMicrophoneError = ({ name, message }: Error): RecordingError =>
  microphoneErrors[name] ?? {
    title: 'Recording Error',
    description: `Failed to access microphone: ${message}`,
  };

const titleKeys: Record<string, string> = {
  AUTH_EXPIRED: 'sessionExpired',
  AUTH_REQUIRED: 'sessionExpired',
  OFFLINE: 'offline',
  LIMIT_REACHED: 'dailyLimitReached',
};

export function getRecordingErrorTitle({ code = '', title }: RecordingError, t: TFunction): string {
  const key = titleKeys[code];
  return key ? t(`hooks.audioRecording.errorTitles.${key}`) : title;
}

export const getRecordingErrorDescription = (error: RecordingError, t: TFunction): string =>
  error.messageKey ? t(error.messageKey) : (error.description ?? '');
