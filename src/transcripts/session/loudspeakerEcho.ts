import { readSamples } from '../../speech/wavReader.ts';

const STEP_MS = 50;
const KEPT_STEPS = 600;
/** Two seconds, looked at once in each. */
const COMPARED_STEPS = 40;
const COMPARED_EVERY = 20;
/** The microphone hears what was played up to half a second later, or, where that arrives late, a little earlier. */
const LAGS = Array.from({ length: 15 }, (_, i) => i - 2);
/** What is quieter tells nothing of the loudspeakers. */
const LEAST_PLAYED = 0.005;
/** Two who speak at once stay below 0.65, an echo is above it as soon as it is alone, also in a room that resounds. */
const ALIKE = 0.75;
const REMEMBERED = 30;
/** Once may be chance. */
const LEAST_ALIKE = 2;
/** Single moments may be louder than the echo usually is. */
const MARGIN = 1.5;

/**
 * Learns how loud the microphone hears the loudspeakers, and so when it hears anybody else. An echo rises and falls with
 * what is played; the sound itself is often unlike it, in pieces as short as those that arrive.
 */
export class LoudspeakerEcho {
  readonly #played = new Loudness();
  readonly #heard = new Loudness();
  /** What part of the loudness the echo had, each time that both were compared; null where it was none. */
  #shares: (number | null)[] = [];
  #comparedAt = 0;

  recordPlayed(pcm: Buffer): void {
    this.#played.add(pcm, stepOf(Date.now()));
  }

  recordHeard(pcm: Buffer): void {
    const step = stepOf(Date.now());
    this.#heard.add(pcm, step);
    if (step < this.#comparedAt + COMPARED_EVERY) return;
    this.#comparedAt = step;
    const heard = this.#heard.before(step);
    const played = LAGS.map((lag) => this.#played.before(step - lag)).filter(
      (loudness) => mean(loudness) >= LEAST_PLAYED,
    );
    if (!played.length) return;
    const likest = played.reduce((best, next) =>
      likeness(next, heard) > likeness(best, heard) ? next : best,
    );
    const share = likeness(likest, heard) >= ALIKE ? mean(heard) / mean(likest) : null;
    this.#shares = [...this.#shares, share].slice(-REMEMBERED);
  }

  /** Whether a sound was no louder than the loudspeakers are there. Known better some seconds later. */
  explains(rms: number, at: number): boolean {
    const shares = this.#shares.filter((share) => share !== null).sort((a, b) => a - b);
    if (shares.length < LEAST_ALIKE) return false;
    const usual = shares[shares.length >> 1] as number;
    return rms <= MARGIN * usual * Math.max(...LAGS.map((lag) => this.#played.at(stepOf(at) - lag)));
  }
}

/** How loud one side was, step by step. */
class Loudness {
  readonly #steps = new Map<number, { energy: number; samples: number }>();

  add(pcm: Buffer, index: number): void {
    const samples = readSamples(pcm);
    const step = this.#steps.get(index) ?? { energy: 0, samples: 0 };
    step.energy += samples.reduce((sum, sample) => sum + sample * sample, 0);
    step.samples += samples.length;
    this.#steps.set(index, step);
    if (this.#steps.size > KEPT_STEPS) this.#steps.delete(this.#steps.keys().next().value as number);
  }

  at(index: number): number {
    const step = this.#steps.get(index);
    return step ? Math.sqrt(step.energy / step.samples) : 0;
  }

  before = (end: number): number[] =>
    Array.from({ length: COMPARED_STEPS }, (_, i) => this.at(end - COMPARED_STEPS + i));
}

const stepOf = (time: number): number => Math.floor(time / STEP_MS);
const mean = (values: number[]): number => values.reduce((sum, value) => sum + value, 0) / values.length;

/** Whether they rise and fall together: 1 if always. */
function likeness(a: number[], b: number[]): number {
  const [middleA, middleB] = [mean(a), mean(b)];
  let [together, energyA, energyB] = [0, 0, 0];
  for (const [i, value] of a.entries()) {
    const [offA, offB] = [value - middleA, (b[i] as number) - middleB];
    together += offA * offB;
    energyA += offA * offA;
    energyB += offB * offB;
  }
  return together === 0 ? 0 : together / Math.sqrt(energyA * energyB);
}
