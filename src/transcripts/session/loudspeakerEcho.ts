import { readSamples } from '../../speech/wavReader.ts';

const STEP_MS = 50;
const KEPT_STEPS = 600;
/** The microphone hears what was played up to half a second later, or, where that arrives late, a little earlier. */
const REACH_MS = { before: 600, after: 200 };
/** What is quieter tells nothing of the loudspeakers. */
const LEAST_PLAYED_RMS = 0.01;
const MEASUREMENTS = { least: 20, most: 300 };
/** Single moments may be louder than the echo usually is. */
const MARGIN = 1.5;

/**
 * Learns how loud the microphone hears the loudspeakers, and so when it hears anybody else. It goes by loudness alone:
 * pieces as short as those that arrive often have no likeness to what they are an echo of.
 */
export class LoudspeakerEcho {
  readonly #played = new Loudness();
  readonly #heard = new Loudness();
  /** What part of the loudness of the machine the microphone heard, lately. */
  #shares: number[] = [];

  recordPlayed(pcm: Buffer): void {
    this.#played.add(pcm);
  }

  recordHeard(pcm: Buffer): void {
    const now = Date.now();
    if (this.#heard.add(pcm)) return;
    const [played, heard] = [this.#played, this.#heard].map((side) =>
      side.during(now - REACH_MS.before, now),
    );
    if (!played || !heard || played.mean < LEAST_PLAYED_RMS) return;
    this.#shares = [...this.#shares, heard.mean / played.mean].slice(-MEASUREMENTS.most);
  }

  /** Whether a sound of this loudness was no more than the loudspeakers. Known better some seconds later. */
  explains(rms: number, at: number): boolean {
    if (this.#shares.length < MEASUREMENTS.least) return false;
    const share = this.#shares.toSorted((a, b) => a - b)[this.#shares.length >> 1] as number;
    const { peak } = this.#played.during(at - REACH_MS.before, at + REACH_MS.after);
    return rms <= MARGIN * share * peak;
  }
}

/** How loud one side was, step by step. */
class Loudness {
  readonly #steps = new Map<number, { energy: number; samples: number }>();

  /** Answers whether the step goes on. */
  add(pcm: Buffer): boolean {
    const samples = readSamples(pcm);
    const index = Math.floor(Date.now() / STEP_MS);
    const known = this.#steps.get(index);
    const step = known ?? { energy: 0, samples: 0 };
    step.energy += samples.reduce((sum, sample) => sum + sample * sample, 0);
    step.samples += samples.length;
    this.#steps.set(index, step);
    if (this.#steps.size > KEPT_STEPS) this.#steps.delete(this.#steps.keys().next().value as number);
    return known !== undefined;
  }

  during(from: number, until: number): { mean: number; peak: number } {
    const powers = [];
    for (let index = Math.floor(from / STEP_MS); index * STEP_MS <= until; index++) {
      const step = this.#steps.get(index);
      if (step) powers.push(step.energy / step.samples);
    }
    const mean = powers.reduce((sum, power) => sum + power, 0) / (powers.length || 1);
    return { mean: Math.sqrt(mean), peak: Math.sqrt(Math.max(0, ...powers)) };
  }
}
