/*
 * Hands out a recording lock and holds the voice-activity settings, both in variables that the
 * returned handlers share. A pipeline acquires the lock under its name and has to release it under
 * the same one.
 */
import type { Handlers } from '../bridge/channels.ts';
import { sanitizeSpeechVadConfig } from '../speech/common/speechVad.ts';
import type { recordingChannels, SpeechVadSettings } from './common/recordingChannels.ts';

/**
 * Only an exact false turns a switch off; a missing one, or a 0, counts as on.
 */
const sanitize = (settings: Partial<SpeechVadSettings>): SpeechVadSettings => ({
  dictationSileroEnabled: settings.dictationSileroEnabled !== false,
  noteRecordingSileroEnabled: settings.noteRecordingSileroEnabled !== false,
  meetingSileroEnabled: settings.meetingSileroEnabled !== false,
  ...sanitizeSpeechVadConfig(settings),
});

/** One pipeline records at a time, whichever window it runs in. Both things last as long as the process. */
export function recordingRequests(): Handlers<typeof recordingChannels> {
  let holder = '';
  let vad = sanitize({});
  return {
    acquireRecordingLock(pipeline) {
      if (holder && holder !== pipeline) return { success: false, holder };
      holder = pipeline;
      return { success: true };
    },
    releaseRecordingLock(pipeline) {
      if (holder === pipeline) holder = '';
      return { success: true };
    },
    getSpeechVadConfig: () => ({ success: true, config: vad }),
    setSpeechVadConfig(changes) {
      // Changes go over the current settings before cleaning, so fields that weren't sent keep
      // their values.
      vad = sanitize({ ...vad, ...changes });
      return { success: true, config: vad };
    },
  };
}
