import { corvenaMelFbank, corvenaWindow } from './corvenaFbankAssets.ts';

export const CORVENA_N_FFT = 320;
export const CORVENA_HOP = 160;
export const CORVENA_N_MELS = 64;
const CORVENA_N_FREQ = CORVENA_N_FFT / 2 + 1;
const CORVENA_CLAMP_MIN = 1e-9;
const CORVENA_CLAMP_MAX = 1e9;

export interface Features {
  /** Channel-major: channel m of frame t at m · numFrames + t. */
  features: Float32Array;
  numFrames: number;
}

/** Log-mel features of 16 kHz samples, one frame every 10 ms. */
export function computeCorvenaFeatures(samples: Float32Array): Features {
  const numFrames = Math.max(0, Math.floor((samples.length - CORVENA_N_FFT) / CORVENA_HOP) + 1);
  const features = new Float32Array(CORVENA_N_MELS * numFrames);
  const frame = new Float32Array(CORVENA_N_FFT);
  const power = new Float32Array(CORVENA_N_FREQ);
  for (let t = 0; t < numFrames; t++) {
    for (let i = 0; i < CORVENA_N_FFT; i++) frame[i] = samples[t * CORVENA_HOP + i]! * corvenaWindow[i]!;
    for (let f = 0; f < CORVENA_N_FREQ; f++) {
      let re = 0;
      let im = 0;
      for (let i = 0; i < CORVENA_N_FFT; i++) {
        re += frame[i]! * Math.cos((2 * Math.PI * f * i) / CORVENA_N_FFT);
        im += frame[i]! * Math.sin((2 * Math.PI * f * i) / CORVENA_N_FFT);
      }
      power[f] = re * re + im * im;
    }
    for (let m = 0; m < CORVENA_N_MELS; m++) {
      let energy = 0;
      for (let f = 0; f < CORVENA_N_FREQ; f++) energy += power[f]! * corvenaMelFbank[f * CORVENA_N_MELS + m]!;
      features[m * numFrames + t] = Math.log(
        Math.min(Math.max(energy, CORVENA_CLAMP_MIN), CORVENA_CLAMP_MAX),
      );
    }
  }
  return { features, numFrames };
}
