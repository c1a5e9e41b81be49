import { readSamples } from '../../speech/wavReader.ts';
import type { MicAnalysis } from './meetingEchoLeakDetector.ts';

const STEP_MS = 50;
const KEPT_STEPS = 600;
/** The microphone hears what was played up to half a second later, or, where that arrives late, a little earlier. */
const REACH_MS = { before: 600, after: 200 };
const COMPARED = 100;
/** Two voices are like each other now and then, too: in one of a hundred pieces. An echo is in every sixth. */
const LEAST_ALIKE = { count: 2, share: 0.05 };
/** Single moments may be louder than the echo usually is. */
const MARGIN = 1.5;

/**
 * Learns how loud the microphone hears the loudspeakers, and so when it hears anybody else. Likeness alone can't tell:
 * pieces as short as those that arrive often have none with what they are an echo of.
 */
export class LoudspeakerEcho {
  /** How loud the machine was, step by step. */
  readonly #played = new Map<number, { energy: number; samples: number }>();
  /** Of the latest pieces in which both sides were loud: what part of the loudness an echo had, or null. */
  #compared: (number | null)[] = [];

  recordPlayed(pcm: Buffer): void {
    const samples = readSamples(pcm);
    const index = Math.floor(Date.now() / STEP_MS);
    const step = this.#played.get(index) ?? { energy: 0, samples: 0 };
    step.energy += samples.reduce((sum, sample) => sum + sample * sample, 0);
    step.samples += samples.length;
    this.#played.set(index, step);
    if (this.#played.size > KEPT_STEPS) this.#played.delete(this.#played.keys().next().value as number);
  }

  recordHeard({ state, micToSystemRatio }: MicAnalysis): void {
    if (micToSystemRatio === null) return;
    const share = state === 'suspected_render_bleed' ? micToSystemRatio : null;
    this.#compared = [...this.#compared, share].slice(-COMPARED);
  }

  /** Whether a sound was no louder than the loudspeakers are there. Known better some seconds later. */
  explains({ rms, timestampMs }: MicAnalysis): boolean {
    const alike = this.#compared.filter((share) => share !== null).sort((a, b) => a - b);
    const { count, share } = LEAST_ALIKE;
    if (alike.length < Math.max(count, this.#compared.length * share)) return false;
    const usual = alike[alike.length >> 1] as number;
    return rms <= MARGIN * usual * this.#loudestPlayed(timestampMs);
  }

  #loudestPlayed(at: number): number {
    let power = 0;
    for (let time = at - REACH_MS.before; time <= at + REACH_MS.after; time += STEP_MS) {
      const step = this.#played.get(Math.floor(time / STEP_MS));
      if (step) power = Math.max(power, step.energy / step.samples);
    }
    return Math.sqrt(power);
  }
}
