// biome-ignore-all lint/style/noNonNullAssertion: every index follows from the sizes
import { RealFFT } from './realFFT.ts';

export interface Features {
  features: Float32Array;
  numFrames: number;
}

interface Recipe {
  /** Its length is that of a frame. */
  window: Float32Array;
  /** At least as long as the frame, which is extended with zeros. */
  fftSize: number;
  /** From the start of a frame to that of the next. */
  hop: number;
  /** For each channel the weight of every frequency. */
  filters: Float32Array[];
  /** An energy is held between these before its logarithm is taken. */
  minEnergy: number;
  maxEnergy: number;
  layout: 'channel by channel' | 'frame by frame';
}

/** Turns samples into the logarithms of how loud each band of frequencies is, frame after frame. */
export class LogMel {
  readonly #recipe: Recipe;
  readonly #window: Float32Array;
  readonly #fft: RealFFT;
  readonly #bands: Bands;

  constructor(recipe: Recipe) {
    this.#recipe = recipe;
    this.#window = recipe.window;
    this.#fft = new RealFFT(recipe.fftSize);
    this.#bands = audibleBands(recipe.filters);
  }

  /** Only whole frames count. */
  compute(samples: Float32Array): Features {
    const { window, hop, filters, layout } = this.#recipe;
    const numFrames = Math.max(0, Math.floor((samples.length - window.length) / hop) + 1);
    const features = new Float32Array(filters.length * numFrames);
    const [perFrame, perChannel] = layout === 'frame by frame' ? [filters.length, 1] : [1, numFrames];
    for (let frame = 0; frame < numFrames; frame++) {
      this.#cut(samples, frame * hop);
      this.#fft.run();
      this.#listen(features, frame * perFrame, perChannel);
    }
    return { features, numFrames };
  }

  #cut(samples: Float32Array, start: number): void {
    const window = this.#window;
    const { input } = this.#fft;
    const length = window.length;
    for (let i = 0; i < length; i++) input[i] = samples[start + i]! * window[i]!;
  }

  #listen(features: Float32Array, start: number, step: number): void {
    const { minEnergy, maxEnergy } = this.#recipe;
    const { power } = this.#fft;
    const { firsts, ends, weights } = this.#bands;
    let weight = 0;
    for (let channel = 0, at = start; channel < ends.length; channel++, at += step) {
      let energy = 0;
      let frequency = firsts[channel]!;
      for (const end = ends[channel]!; weight < end; weight++)
        energy += power[frequency++]! * weights[weight]!;
      if (energy < minEnergy) energy = minEnergy;
      else if (energy > maxEnergy) energy = maxEnergy;
      features[at] = Math.log(energy);
    }
  }
}

/** Only what isn't zero in the filters, a few frequencies of hundreds each, one filter after another. */
interface Bands {
  firsts: number[];
  ends: number[];
  weights: Float64Array;
}

function audibleBands(filters: Float32Array[]): Bands {
  const audible = (weight: number) => weight !== 0;
  const firsts: number[] = [];
  const ends: number[] = [];
  const weights: number[] = [];
  for (const filter of filters) {
    const first = Math.max(0, filter.findIndex(audible));
    weights.push(...filter.subarray(first, filter.findLastIndex(audible) + 1));
    firsts.push(first);
    ends.push(weights.length);
  }
  return { firsts, ends, weights: Float64Array.from(weights) };
}
