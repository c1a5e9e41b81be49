/*
 * Fixes the sizes of the speech model's frames and builds one shared `LogMel` from its tables.
 */
import { corvenaMelFbank, corvenaWindow } from './corvenaFbankAssets.ts';
import { type Features, LogMel } from './logMel.ts';

export const CORVENA_HOP = 160;
export const CORVENA_N_FFT = 320;
export const CORVENA_N_MELS = 64;

/**
 * The table lies frequency by frequency, so channel 2 takes entries 2, 66, 130 and so on, 161
 * weights in all.
 */
const logMel = new LogMel({
  window: corvenaWindow,
  fftSize: CORVENA_N_FFT,
  hop: CORVENA_HOP,
  filters: Array.from({ length: CORVENA_N_MELS }, (_, channel) =>
    corvenaMelFbank.filter((_, i) => i % CORVENA_N_MELS === channel),
  ),
  minEnergy: 1e-9,
  maxEnergy: 1e9,
  layout: 'channel by channel',
});

/** What the speech encoder hears of 16 kHz samples: 64 channels for every 10 ms. */
export const computeCorvenaFeatures = (samples: Float32Array): Features => logMel.compute(samples);
