import { clamp } from '../../base/common/clamp.ts';

/** How loud a moment was, from 0 to 1. */
export interface MeterReading {
  rms: number;
  peak: number;
}

/** Measures in the coarse steps of 8-bit samples, rounded down: the limits of the speech gate are tuned to them. */
export function readMeter(samples: Float32Array): MeterReading {
  let sum = 0;
  let peak = 0;
  for (const sample of samples) {
    const value = clamp(Math.floor(128 * Math.fround(sample + 1)) / 128 - 1, -1, 127 / 128);
    sum += value * value;
    peak = Math.max(peak, Math.abs(value));
  }
  return { rms: Math.sqrt(sum / samples.length), peak };
}

const RMS_NOISE_FLOOR = 0.009;
const RMS_ACTIVE_RANGE = 0.018;
const PEAK_NOISE_FLOOR = 0.024;
const PEAK_ACTIVE_RANGE = 0.07;
/** The share of the way to a new level that each reading moves the shown one. */
const AUDIO_LEVEL_SMOOTHING = 0.2;

/** The level to show for a reading, from 0 to 1. */
export function normalizeAudioLevel({ rms, peak }: MeterReading): number {
  const rmsLevel = clamp((rms - RMS_NOISE_FLOOR) / RMS_ACTIVE_RANGE);
  const peakLevel = clamp((peak - PEAK_NOISE_FLOOR) / PEAK_ACTIVE_RANGE);
  return Math.max(rmsLevel, 0.75 * peakLevel) ** 0.72;
}

export const smoothAudioLevel = (level: number, target: number): number =>
  level + (target - level) * AUDIO_LEVEL_SMOOTHING;
