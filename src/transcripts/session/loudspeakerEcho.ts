import { readSamples } from '../../speech/wavReader.ts';
import { energyOf, MEETING_SAMPLE_RATE } from '../audioUtils.ts';

const SAMPLES_PER_MS = MEETING_SAMPLE_RATE / 1000;
const STEP_MS = 10;
const STEP_SAMPLES = STEP_MS * SAMPLES_PER_MS;
const KEPT_STEPS = 3000;
/** How many steps the loudness of a moment is taken from. */
const MOMENT = 5;
/** What comes later than this was not sent: there was a pause. */
const LONGEST_DELAY_MS = 500;
/** Sound cards have seconds of their own, a little longer or shorter: this soon their time is ours again. */
const SETTLING_MS = 5000;
/** Two seconds, looked at twice in each. */
const COMPARED_MOMENTS = 40;
const COMPARED_EVERY = 50;
/** The microphone hears what was played up to half a second later, or, where that arrives late, a little earlier. */
const LAGS = Array.from({ length: 36 }, (_, i) => 2 * i - 10);
/** What is quieter tells nothing of the loudspeakers, and what is shorter too little: all speech begins alike. */
const LEAST_PLAYED = 0.005;
const LEAST_MOMENTS = 16;
/** Two who speak at once stay below it. An echo is above 0.88 as soon as it is alone, also in a room that resounds. */
const ALIKE = 0.8;
const REMEMBERED = 60;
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
    this.#played.add(pcm);
  }

  /** Answers when it was heard, for `explains`. */
  recordHeard(pcm: Buffer): number {
    const at = this.#heard.add(pcm);
    const step = stepOf(at);
    if (step >= this.#comparedAt + COMPARED_EVERY) {
      this.#comparedAt = step;
      this.#compareBefore(step);
    }
    return at;
  }

  #compareBefore(step: number): void {
    const heard = this.#heard.before(step);
    const played = LAGS.map((lag) => this.#played.before(step - lag)).filter(
      (moments) => moments.filter((loudness) => loudness >= LEAST_PLAYED).length >= LEAST_MOMENTS,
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

/**
 * How loud one side was, step by step. A busy machine hands over its sound in bursts, but all of it: how long that is
 * tells the time better than when it comes.
 */
class Loudness {
  readonly #steps = new Map<number, { energy: number; samples: number }>();
  #end = 0;

  /** Answers when it began, in epoch milliseconds. */
  add(pcm: Buffer): number {
    const samples = readSamples(pcm);
    const duration = samples.length / SAMPLES_PER_MS;
    const delay = Date.now() - duration - this.#end;
    const isLate = delay > 0 && delay < LONGEST_DELAY_MS;
    const start = this.#end + (isLate ? (delay * duration) / SETTLING_MS : delay);
    this.#end = start + duration;
    for (let at = 0; at < samples.length; at += STEP_SAMPLES) {
      this.#addStep(samples.subarray(at, at + STEP_SAMPLES), stepOf(start + at / SAMPLES_PER_MS));
    }
    return start;
  }

  #addStep(samples: Float32Array, index: number): void {
    const step = this.#steps.get(index) ?? { energy: 0, samples: 0 };
    step.energy += energyOf(samples);
    step.samples += samples.length;
    this.#steps.set(index, step);
    if (this.#steps.size > KEPT_STEPS) this.#steps.delete(this.#steps.keys().next().value as number);
  }

  at(index: number): number {
    let [energy, samples] = [0, 0];
    for (let i = index; i < index + MOMENT; i++) {
      const step = this.#steps.get(i);
      energy += step?.energy ?? 0;
      samples += step?.samples ?? 0;
    }
    return Math.sqrt(energy / (samples || 1));
  }

  before = (end: number): number[] =>
    Array.from({ length: COMPARED_MOMENTS }, (_, i) => this.at(end - (COMPARED_MOMENTS - i) * MOMENT));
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
