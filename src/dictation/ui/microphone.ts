import { logger } from '../../base/ui/logger.ts';
import {
  findMicrophone,
  isBuiltInMicrophone,
  listMicrophones,
  type MicrophoneSettings,
  nameMicrophones,
  readName,
} from '../../settings/ui/dictationSettings/microphones.ts';
import { getSettings } from '../../settings/ui/settingsStore.ts';

/** The name of the error when there is only another one. */
export const CHOSEN_IS_GONE = 'ChosenMicrophoneGone';

/** Opens the microphone that the user wants to be heard by. */
export class Microphone {
  /** Listing the devices takes time, so it is done once. */
  #builtInId: string | undefined;

  /** Gives nothing when it isn't wanted any more. */
  async open(settings: MicrophoneSettings, isWanted: () => boolean): Promise<MediaStream | undefined> {
    const chosen = await this.#choose(settings);
    if (!isWanted()) {
      void logger.debug('Recording start cancelled before microphone request', {}, 'audio');
      return;
    }
    let microphone = await this.#request(chosen).catch((error) => this.#requestRenamed(settings, error));
    // WebKit names the devices only to a page that has heard one. Now they can be told apart.
    const wished = await this.#choose(settings);
    if (wished !== chosen && wished !== microphone.getAudioTracks()[0]?.getSettings().deviceId) {
      stopTracks(microphone);
      microphone = await this.#request(wished);
    }
    if (!isWanted()) {
      void logger.debug('Recording start cancelled after microphone opened', {}, 'audio');
      stopTracks(microphone);
      return;
    }
    logMicrophone(microphone);
    return microphone;
  }

  /** The device to open; undefined means the system's default. */
  async #choose({ preferBuiltInMic, selectedMicDeviceId }: MicrophoneSettings): Promise<string | undefined> {
    if (!preferBuiltInMic) return selectedMicDeviceId || undefined;
    this.#builtInId ??= await findBuiltInMicrophone();
    return this.#builtInId;
  }

  /** For a chosen one that isn't there by its id. */
  async #requestRenamed(settings: MicrophoneSettings, error: unknown): Promise<MediaStream> {
    if (settings.preferBuiltInMic || !settings.selectedMicDeviceId) throw error;
    const devices = await nameMicrophones();
    const device = findMicrophone(devices, settings);
    if (device?.deviceId === settings.selectedMicDeviceId || devices.length === 0) throw error;
    if (!device) throw new DOMException('the chosen microphone is gone', CHOSEN_IS_GONE);
    getSettings().setSelectedMicDeviceId(device.deviceId);
    return await this.#request(device.deviceId);
  }

  async #request(deviceId: string | undefined): Promise<MediaStream> {
    try {
      return await navigator.mediaDevices.getUserMedia({
        audio: {
          // No other microphone in its place: people would wonder which one hears them.
          deviceId: deviceId && { exact: deviceId },
          echoCancellation: false,
          noiseSuppression: false,
          autoGainControl: false,
          channelCount: 2,
        },
      });
    } catch (error) {
      // It may be gone for good; the next start looks again.
      this.#builtInId = undefined;
      throw error;
    }
  }
}

export async function findBuiltInMicrophone(): Promise<string | undefined> {
  try {
    const microphones = await listMicrophones();
    return microphones.find(({ label }) => isBuiltInMicrophone(label))?.deviceId;
  } catch (error) {
    void logger.debug('Failed to enumerate devices for built-in mic detection', { error }, 'audio');
  }
}

/**
 * Tells once the microphone isn't among the devices any more; its track doesn't, and the sound server goes on with
 * another one. Gives what ends the watch.
 */
export function watchMicrophone(microphone: MediaStream, onGone: () => void): () => void {
  const { mediaDevices } = navigator;
  const deviceId = microphone.getAudioTracks()[0]?.getSettings().deviceId;
  const watch = new AbortController();
  const { signal } = watch;
  async function look() {
    const devices = await mediaDevices.enumerateDevices();
    if (!signal.aborted && !devices.some((device) => device.deviceId === deviceId)) onGone();
  }
  mediaDevices.addEventListener('devicechange', look, { signal });
  return () => watch.abort();
}

export function stopTracks(microphone: MediaStream): void {
  for (const track of microphone.getAudioTracks()) track.stop();
}

function logMicrophone(microphone: MediaStream) {
  const [track] = microphone.getAudioTracks();
  const { deviceId = '', sampleRate, channelCount } = track?.getSettings() ?? {};
  const id = `${deviceId.slice(0, 20)}...`;
  const device = { label: readName(track?.label ?? ''), deviceId: id, sampleRate, channelCount };
  void logger.info('Recording started with microphone', device, 'audio');
}
