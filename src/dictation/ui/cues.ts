import startSound from '../../../resources/sounds/tap_01.wav?inline';
import stopSound from '../../../resources/sounds/tap_02.wav?inline';
import { logger } from '../../base/ui/logger.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';

const CUE_VOLUME = 0.5;
/** Far more than one takes, also on a busy machine. */
const LET_GO_AFTER_MS = 1000;

async function playCue(sound: string): Promise<void> {
  if (!getSettings().audioCuesEnabled) return;
  const player = new Audio(sound);
  player.volume = CUE_VOLUME;
  // A player with a sound stays connected to the sound server, and WebKit takes that connection for all that the page
  // plays or hears. Once the server has restarted, nothing would come through it, not even from the microphone.
  setTimeout(() => {
    player.removeAttribute('src');
    player.load();
  }, LET_GO_AFTER_MS);
  try {
    await player.play();
  } catch (error) {
    void logger.debug('Failed to play dictation cue', { error }, 'audio');
  }
}

/** Short sounds around a recording. They never fail, and nobody has to wait. */
export const playStartCue = (): Promise<void> => playCue(startSound);
export const playStopCue = (): Promise<void> => playCue(stopSound);
