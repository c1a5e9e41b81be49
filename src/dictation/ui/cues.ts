import startSound from '../../../resources/sounds/tap_01.wav?inline';
import stopSound from '../../../resources/sounds/tap_02.wav?inline';
import { logger } from '../../base/ui/logger.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';

const CUE_VOLUME = 0.5;

/** Made at the first use, and then ready. */
const cueAudio = new Map<string, HTMLAudioElement>();

function getPlayer(sound: string): HTMLAudioElement {
  const known = cueAudio.get(sound);
  if (known) return known;
  const player = new Audio(sound);
  // WebKit would go on sending silence to the speakers.
  player.addEventListener('ended', () => player.load());
  cueAudio.set(sound, player);
  return player;
}

async function playCue(sound: string): Promise<void> {
  if (!getSettings().audioCuesEnabled) return;
  try {
    const player = getPlayer(sound);
    player.pause();
    player.currentTime = 0;
    player.volume = CUE_VOLUME;
    await player.play();
  } catch (error) {
    void logger.debug('Failed to play dictation cue', { error }, 'audio');
  }
}

/** Short sounds around a recording. They never fail, and nobody has to wait. */
export const playStartCue = (): Promise<void> => playCue(startSound);
export const playStopCue = (): Promise<void> => playCue(stopSound);
