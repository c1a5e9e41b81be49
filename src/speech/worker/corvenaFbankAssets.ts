/**
 * The analysis window and the mel filters of the speech model. The model was trained with both tables
 * rounded to bfloat16, so it must be given the same.
 */

const WINDOW_LENGTH = 320;
const FREQUENCIES = 161;
const MELS = 64;
const HZ_PER_FREQUENCY = 50;

const toMel = (hz: number) => 2595 * Math.log10(1 + hz / 700);
const toHz = (mel: number) => 700 * (10 ** (mel / 2595) - 1);

/** A periodic Hann window. */
export const corvenaWindow = toBfloat16(
  Float32Array.from(
    { length: WINDOW_LENGTH },
    (_, n) => 0.5 - 0.5 * Math.cos((2 * Math.PI * n) / WINDOW_LENGTH),
  ),
);

/** Triangles between points equally spaced in mel; the weight of frequency f in channel m at f · 64 + m. */
export const corvenaMelFbank = toBfloat16(melTriangles());

function melTriangles(): Float32Array {
  const step = toMel(8000) / (MELS + 1);
  const corners = Array.from({ length: MELS + 2 }, (_, i) => toHz(i * step));
  const weights = new Float32Array(FREQUENCIES * MELS);
  for (let mel = 0; mel < MELS; mel++) {
    const [low, middle, high] = corners.slice(mel, mel + 3) as [number, number, number];
    for (let k = 0; k < FREQUENCIES; k++) {
      const hz = k * HZ_PER_FREQUENCY;
      const weight = Math.min((hz - low) / (middle - low), (high - hz) / (high - middle));
      weights[k * MELS + mel] = Math.max(0, weight);
    }
  }
  return weights;
}

/** Rounds each value to the nearest one whose lower 16 bits are zero, ties to even. */
function toBfloat16(values: Float32Array): Float32Array {
  const bits = new Uint32Array(values.buffer);
  for (let i = 0; i < bits.length; i++) {
    const word = bits[i] as number;
    bits[i] = (word + 0x7fff + ((word >>> 16) & 1)) & 0xffff0000;
  }
  return values;
}
