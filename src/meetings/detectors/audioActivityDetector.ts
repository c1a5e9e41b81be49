import { EventEmitter } from 'node:events';
import { debugLogger } from '../../base/debugLogger.ts';
import type { SustainedAudio } from '../common/detectionChannels.ts';
import { findMicrophone, type Microphone } from './microphone.ts';

const CHECK_INTERVAL_MS = 3000;
/** Windows can only be asked for all of its processes. */
const WINDOWS_CHECK_INTERVAL_MS = 15_000;
const SUSTAINED_THRESHOLD_CHECKS = 2;
const SUSTAINED_EVENT_DRIVEN_MS = 2000;
const COOLDOWN_MS = 300_000;
const INACTIVE_RESET_MS = 60_000;

/**
 * Notices that another program has been using the microphone for a while, and says so once. It says so again after the
 * microphone was idle for a minute, or five minutes after somebody didn't want to know.
 */
export class AudioActivityDetector extends EventEmitter<{ 'sustained-audio-detected': [SustainedAudio] }> {
  readonly #openMicrophone: () => Microphone;
  readonly #checkIntervalMs: number;
  /** Ends the listener or the polling. */
  #watch: AbortController | undefined;
  #activeSince: number | undefined;
  /** How many in a row found the microphone in use. */
  #consecutiveChecks = 0;
  #hasPrompted = false;
  #dismissedAt = Number.NEGATIVE_INFINITY;
  #isUserRecording = false;
  #holdTimer: NodeJS.Timeout | undefined;
  #resetTimer: NodeJS.Timeout | undefined;

  constructor(openMicrophone = () => findMicrophone(), platform = process.platform) {
    super();
    this.#openMicrophone = openMicrophone;
    this.#checkIntervalMs = platform === 'win32' ? WINDOWS_CHECK_INTERVAL_MS : CHECK_INTERVAL_MS;
  }

  start(): void {
    if (this.#watch) return;
    this.#watch = new AbortController();
    void this.#follow(this.#openMicrophone(), this.#watch.signal);
  }

  stop(): void {
    if (!this.#watch) return;
    this.#watch.abort();
    this.#watch = undefined;
    this.#forget();
    debugLogger.info('Audio activity detector stopped', undefined, 'meeting');
  }

  /** While somebody dictates or records a meeting, the microphone is ours. */
  setUserRecording(active: boolean): void {
    this.#isUserRecording = active;
    if (active) this.#forgetUse();
  }

  dismiss(): void {
    this.#dismissedAt = Date.now();
    this.#forget();
    debugLogger.info('Audio detection dismissed, cooldown started', { cooldownMs: COOLDOWN_MS }, 'meeting');
  }

  /** Says so again of the next use, however soon it comes. */
  resetPrompt(): void {
    this.#hasPrompted = false;
    this.#forgetHold();
    debugLogger.info('Audio detection prompt reset (no cooldown)', undefined, 'meeting');
  }

  async #follow(microphone: Microphone, signal: AbortSignal): Promise<void> {
    const hear = (isActive: boolean) => (isActive ? this.#hold(microphone) : this.#noteIdle());
    await microphone.listen(hear, signal);
    if (!signal.aborted) this.#poll(microphone, signal);
  }

  #poll(microphone: Microphone, signal: AbortSignal): void {
    let isChecking = false;
    const check = async () => {
      if (isChecking || this.#isDeaf()) return;
      isChecking = true;
      const isActive = await microphone.isUsed();
      isChecking = false;
      if (signal.aborted || this.#isDeaf()) return;
      if (!isActive) return this.#noteIdle();
      this.#noteActive();
      this.#consecutiveChecks++;
      if (!this.#hasPrompted && this.#consecutiveChecks >= SUSTAINED_THRESHOLD_CHECKS) this.#tell();
    };
    const timer = setInterval(check, this.#checkIntervalMs);
    signal.addEventListener('abort', () => clearInterval(timer));
    debugLogger.info('Nobody tells of the microphone, so it is asked for', undefined, 'meeting');
    void check();
  }

  #isDeaf(): boolean {
    return this.#isUserRecording || Date.now() - this.#dismissedAt < COOLDOWN_MS;
  }

  /** What has begun counts when it lasts. */
  #hold(microphone: Microphone): void {
    if (this.#isDeaf()) return;
    this.#noteActive();
    this.#holdTimer ??= setTimeout(async () => {
      const timer = this.#holdTimer;
      const isProgram = await microphone.confirm();
      if (timer !== this.#holdTimer) return; // it has ended meanwhile
      this.#holdTimer = undefined;
      if (!isProgram) this.#noteIdle();
      else if (!this.#hasPrompted) this.#tell();
    }, SUSTAINED_EVENT_DRIVEN_MS);
  }

  #noteActive(): void {
    this.#cancelReset();
    this.#activeSince ??= Date.now();
  }

  /** Also during a recording or after a dismissal, or what it said before would stay said. */
  #noteIdle(): void {
    this.#forgetUse();
    if (!this.#hasPrompted) return;
    this.#resetTimer ??= setTimeout(() => {
      this.#resetTimer = undefined;
      this.#hasPrompted = false;
    }, INACTIVE_RESET_MS);
  }

  #tell(): void {
    this.#hasPrompted = true;
    const detectedAt = Date.now();
    const durationMs = detectedAt - (this.#activeSince ?? detectedAt);
    debugLogger.info('Sustained audio activity detected', { durationMs }, 'meeting');
    this.emit('sustained-audio-detected', { durationMs, detectedAt });
  }

  #forget(): void {
    this.#forgetUse();
    this.#hasPrompted = false;
    this.#cancelReset();
  }

  #cancelReset(): void {
    clearTimeout(this.#resetTimer);
    this.#resetTimer = undefined;
  }

  #forgetUse(): void {
    this.#consecutiveChecks = 0;
    this.#forgetHold();
  }

  #forgetHold(): void {
    clearTimeout(this.#holdTimer);
    this.#holdTimer = undefined;
    this.#activeSince = undefined;
  }
}
