import type { CorvenaSidecarStatus } from '../../speech/common/corvenaSidecarStatus.ts';
import type { SettingsStorage, SettingValues } from './settings.ts';

/**
 * Set once the addresses have been pointed at the speech engine of this machine. Without it, an address of the
 * engine is taken for an earlier version's, whose settings give way.
 */
export const LOCAL_SPEECH_FLAG = '_quastelAsrDefaultsApplied';

const localAddress =
  /^(vorlen-local:\/\/corvena\/v1|http:\/\/127\.0\.0\.1:(876[5-9]|877[0-5])\/v1(\/audio\/transcriptions)?)\/?$/i;

/** Whether an address was written for the engine, and may follow it when the engine moves. */
export const isLocalSpeechEndpoint = (address: string): boolean => localAddress.test(address.trim());

/**
 * The preferences that point dictation at the speech engine as it now is; nothing while it has no address. An
 * address that somebody set to another server stays.
 */
export function localSpeechDefaults(
  storage: SettingsStorage,
  status: CorvenaSidecarStatus | null | undefined,
  hadTranscriptionSettings: boolean,
): Partial<SettingValues> | undefined {
  if (!status?.available || !status.apiBaseUrl) return;
  const base = status.apiBaseUrl.replace(/\/+$/, '');
  const remote = storage.getItem('remoteTranscriptionUrl') ?? '';
  const own = storage.getItem('corvenaBaseUrl') ?? '';
  const former = storage.getItem('cloudTranscriptionBaseUrl') ?? '';

  const isFirst =
    storage.getItem(LOCAL_SPEECH_FLAG) !== '1' &&
    (!hadTranscriptionSettings || [remote, own, former].some(isLocalSpeechEndpoint));
  if (isFirst) {
    return {
      remoteTranscriptionUrl: base,
      corvenaBaseUrl: base,
      useCleanupModel: false,
      useDictationAgent: false,
      preferredLanguage: 'ru',
    };
  }
  const mayFollow = (address: string) => address === '' || isLocalSpeechEndpoint(address);
  return {
    ...(mayFollow(remote) && { remoteTranscriptionUrl: base }),
    ...(mayFollow(own || former) && { corvenaBaseUrl: base }),
  };
}
