/*
 * Declares the requests for two things that windows share: a lock that a pipeline acquires and
 * releases by name, and the settings of voice-activity detection. A refused lock names its holder,
 * and a change of settings may be partial but is answered with the whole configuration.
 */
import { type PageSide, request } from '../../bridge/channels.ts';
import type { SpeechVadConfig } from '../../speech/common/speechVad.ts';

/** Whether a voice-activity detector cuts what is recorded, and how. */
export interface SpeechVadSettings extends SpeechVadConfig {
  dictationSileroEnabled: boolean;
  noteRecordingSileroEnabled: boolean;
  meetingSileroEnabled: boolean;
}

/** What the windows agree on about recording. */
export const recordingChannels = {
  acquireRecordingLock: request<(pipeline: string) => { success: true } | { success: false; holder: string }>(
    'acquire-recording-lock',
    1,
  ),
  releaseRecordingLock: request<(pipeline: string) => { success: true }>('release-recording-lock', 1),
  getSpeechVadConfig: request<() => { success: true; config: SpeechVadSettings }>('speech-vad-get-config'),
  setSpeechVadConfig: request<
    (changes?: Partial<SpeechVadSettings>) => { success: true; config: SpeechVadSettings }
  >('speech-vad-set-config', 1),
};

/**
 * Adds these requests to the global Bridge interface, so that pages find them typed; it does
 * nothing at run time.
 */
declare global {
  interface Bridge extends PageSide<typeof recordingChannels> {}
}
