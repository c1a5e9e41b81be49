import { type Features, LogMel } from './logMel.ts';

const FBANK_SAMPLE_RATE = 16_000;
const FBANK_FRAME_LENGTH = 400;
const FBANK_FRAME_SHIFT = 160;
export const FBANK_NUM_MELS = 80;
const FBANK_FFT_SIZE = 512;
const FREQUENCIES = FBANK_FFT_SIZE / 2 + 1;

const toMel = (hz: number) => 1127 * Math.log(1 + hz / 700);
const toHz = (mel: number) => 700 * (Math.exp(mel / 1127) - 1);

/**
 * Triangles between frequencies equally spaced in mel. The lowest lie so close together that two filters
 * stay empty; profiles rely on that too.
 */
export function getMelFilterbank(): Float32Array[] {
  const low = toMel(20);
  const step = (toMel(FBANK_SAMPLE_RATE / 2) - low) / (FBANK_NUM_MELS + 1);
  const corner = (i: number) => Math.floor(((FBANK_FFT_SIZE + 1) * toHz(low + i * step)) / FBANK_SAMPLE_RATE);
  return Array.from({ length: FBANK_NUM_MELS }, (_, channel) => {
    const [left, centre, right] = [corner(channel), corner(channel + 1), corner(channel + 2)];
    return Float32Array.from({ length: FREQUENCIES }, (_, k) => {
      if (left <= k && k <= centre && centre > left) return (k - left) / (centre - left);
      if (centre < k && k <= right) return (right - k) / (right - centre);
      return 0;
    });
  });
}

const logMel = new LogMel({
  // A symmetric Hamming window.
  window: Float32Array.from(
    { length: FBANK_FRAME_LENGTH },
    (_, i) => 0.54 - 0.46 * Math.cos((2 * Math.PI * i) / (FBANK_FRAME_LENGTH - 1)),
  ),
  fftSize: FBANK_FFT_SIZE,
  hop: FBANK_FRAME_SHIFT,
  filters: getMelFilterbank(),
  minEnergy: 1e-10,
  maxEnergy: Number.POSITIVE_INFINITY,
  layout: 'frame by frame',
});

/**
 * What the speaker model hears: 80 channels for every 10 ms. Stored voice profiles were made from exactly
 * these values, with their plain window and filters snapped to whole frequencies.
 */
export const computeFbank = (samples: Float32Array): Features => logMel.compute(samples);
