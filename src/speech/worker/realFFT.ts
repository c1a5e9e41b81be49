// biome-ignore-all lint/style/noNonNullAssertion: every index follows from the sizes

/**
 * The power spectrum of a frame of real samples, in double precision and without allocating.
 *
 * Each pair of samples is taken as one complex number, so a transform of half the size does. It runs as a few
 * passes of small butterflies in Stockham's order, which leaves the result sorted; the last step tells even
 * and odd samples apart again. The size must be twice a product of twos and fives.
 */
export class RealFFT {
  /** The frame goes here. It is kept, so the zeros that extend a short frame need no rewriting. */
  readonly input: Float32Array;
  /**
   * The squared magnitude of frequency f at index f, from 0 to size / 2. Each run overwrites it,
   * so read it before the next.
   */
  readonly power: Float32Array;
  readonly #passes: Pass[] = [];
  /**
   * Each holds size / 2 complex numbers. A pass reads one and writes the other; it can't work in
   * place, because results land where inputs are still unread.
   */
  readonly #buffers: [Float64Array, Float64Array];
  readonly #turns: Float64Array;

  /**
   * For size 320 the half is 160, and the passes are 5, 4, 4, 2 with 32, 8, 2, 1 blocks and
   * strides 1, 5, 20, 80. In each pass radix · blocks · stride is 160 again.
   */
  constructor(size: number) {
    this.input = new Float32Array(size);
    this.power = new Float32Array(size / 2 + 1);
    this.#buffers = [new Float64Array(size), new Float64Array(size)];
    // `#separate` handles frequencies in mirrored pairs, so turns up to a quarter of the size are
    // enough.
    this.#turns = turns(size, range(size / 4 + 1));
    let length = size / 2;
    let stride = 1;
    while (length > 1) {
      const radix = length % 5 === 0 ? 5 : length % 4 === 0 ? 4 : 2;
      const blocks = length / radix;
      // Block 3 of a pass by five needs the steps 3, 6, 9 and 12. The butterflies read them in
      // this order, moving `w` on by two for each.
      const steps = range(blocks).flatMap((block) => range(radix - 1).map((k) => block * (k + 1)));
      this.#passes.push({ butterfly: butterflies[radix], blocks, stride, turns: turns(length, steps) });
      length = blocks;
      stride *= radix;
    }
  }

  /** From `input` to `power`. */
  run(): void {
    // Only these local names are swapped, so the next run starts from the same buffer again.
    let [from, to] = this.#buffers;
    // Copying alone forms the pairs: even samples fall on real parts, odd ones on imaginary parts.
    from.set(this.input);
    for (const { butterfly, blocks, stride, turns } of this.#passes) {
      butterfly(from, to, blocks, stride, turns);
      // After the swap `from` is the buffer written last, whatever the number of passes.
      [from, to] = [to, from];
    }
    this.#separate(from);
  }

  /**
   * For a frequency and its mirror, half their sum with the mirror conjugated is the spectrum of
   * the even samples; the difference, divided by 2i, is that of the odd ones. Even plus turned odd
   * gives the low frequency, even minus turned odd the conjugate of the high one, which has the
   * same power.
   */
  #separate(pairs: Float64Array): void {
    const power = this.power;
    const turns = this.#turns;
    const half = power.length - 1;
    // Frequency 0 has no mirror within the array and is paired with the highest one. Samples 1, 2,
    // 3, 4 give the pair 4 and 6, so `power[0]` is 100 and `power[2]` is 4.
    const sum = pairs[0]! + pairs[1]!;
    const difference = pairs[0]! - pairs[1]!;
    power[0] = sum * sum;
    power[half] = difference * difference;
    // Both indices point at real parts, so the frequency is half of them. For size 320 they start
    // at 2 and 318 and meet at 160, where frequency 80 is written twice with the same power.
    for (let low = 2, high = 2 * half - 2; low <= high; low += 2, high -= 2) {
      const evenRe = 0.5 * (pairs[low]! + pairs[high]!);
      const evenIm = 0.5 * (pairs[low + 1]! - pairs[high + 1]!);
      const oddRe = 0.5 * (pairs[low + 1]! + pairs[high + 1]!);
      const oddIm = 0.5 * (pairs[high]! - pairs[low]!);
      const turnedRe = oddRe * turns[low]! - oddIm * turns[low + 1]!;
      const turnedIm = oddRe * turns[low + 1]! + oddIm * turns[low]!;
      const lowRe = evenRe + turnedRe;
      const lowIm = evenIm + turnedIm;
      const highRe = evenRe - turnedRe;
      const highIm = evenIm - turnedIm;
      power[low / 2] = lowRe * lowRe + lowIm * lowIm;
      power[high / 2] = highRe * highRe + highIm * highIm;
    }
  }
}

/**
 * `turns` holds radix − 1 complex numbers per block, laid out as the butterfly reads them.
 */
interface Pass {
  butterfly: Butterfly;
  blocks: number;
  stride: number;
  turns: Float64Array;
}

/**
 * One pass over complex numbers that lie as re, im, re, im: combines those `blocks · stride` apart, turns all
 * but the first result, and writes them `stride` apart.
 */
type Butterfly = (
  from: Float64Array,
  to: Float64Array,
  blocks: number,
  stride: number,
  turns: Float64Array,
) => void;

const range = (length: number) => Array.from({ length }, (_, i) => i);

/** The complex numbers exp(−2πi · step / length). */
function turns(length: number, steps: number[]): Float64Array {
  return Float64Array.from(
    steps.flatMap((step) => {
      const angle = (2 * Math.PI * step) / length;
      return [Math.cos(angle), -Math.sin(angle)];
    }),
  );
}

const byTwo: Butterfly = (from, to, blocks, stride, turns) => {
  // Distances count array slots, two for each complex number.
  const apart = 2 * blocks * stride;
  const next = 2 * stride;
  for (let block = 0, w = 0; block < blocks; block++, w += 2) {
    // Each block reads `next` slots per input but writes twice as many, so the output runs ahead
    // at 2 · a; by four and by five it is 4 · a and 5 · a.
    let a = block * next;
    let out = 2 * a;
    // The numbers within a stride belong to separate transforms and share the same turns.
    for (const end = a + next; a < end; a += 2, out += 2) {
      const b = a + apart;
      to[out] = from[a]! + from[b]!;
      to[out + 1] = from[a + 1]! + from[b + 1]!;
      turnInto(to, out + next, from[a]! - from[b]!, from[a + 1]! - from[b + 1]!, turns, w);
    }
  }
};

const byFour: Butterfly = (from, to, blocks, stride, turns) => {
  const apart = 2 * blocks * stride;
  const next = 2 * stride;
  for (let block = 0, w = 0; block < blocks; block++, w += 6) {
    let a = block * next;
    let out = 4 * a;
    for (const end = a + next; a < end; a += 2, out += 2) {
      const b = a + apart;
      const c = b + apart;
      const d = c + apart;
      const evenRe = from[a]! + from[c]!;
      const evenIm = from[a + 1]! + from[c + 1]!;
      const evenGapRe = from[a]! - from[c]!;
      const evenGapIm = from[a + 1]! - from[c + 1]!;
      const oddRe = from[b]! + from[d]!;
      const oddIm = from[b + 1]! + from[d + 1]!;
      const oddGapRe = from[b]! - from[d]!;
      const oddGapIm = from[b + 1]! - from[d + 1]!;
      to[out] = evenRe + oddRe;
      to[out + 1] = evenIm + oddIm;
      // A factor of −i only swaps the two parts and changes one sign, so results 1 and 3 need no
      // multiplication before their turn.
      turnInto(to, out + next, evenGapRe + oddGapIm, evenGapIm - oddGapRe, turns, w);
      turnInto(to, out + 2 * next, evenRe - oddRe, evenIm - oddIm, turns, w + 2);
      turnInto(to, out + 3 * next, evenGapRe - oddGapIm, evenGapIm + oddGapRe, turns, w + 4);
    }
  }
};

/**
 * The other fifths of the circle mirror these angles, with equal cosines and opposite sines.
 */
const COS_FIFTH = Math.cos((2 * Math.PI) / 5);
const SIN_FIFTH = Math.sin((2 * Math.PI) / 5);
const COS_TWO_FIFTHS = Math.cos((4 * Math.PI) / 5);
const SIN_TWO_FIFTHS = Math.sin((4 * Math.PI) / 5);

const byFive: Butterfly = (from, to, blocks, stride, turns) => {
  const apart = 2 * blocks * stride;
  const next = 2 * stride;
  for (let block = 0, w = 0; block < blocks; block++, w += 8) {
    let a = block * next;
    let out = 5 * a;
    for (const end = a + next; a < end; a += 2, out += 2) {
      const b = a + apart;
      const c = b + apart;
      const d = c + apart;
      const e = d + apart;
      // Inputs 1 and 4 have mirrored factors, as do 2 and 3, so the cosines apply to their sums
      // and the sines to their differences.
      const nearRe = from[b]! + from[e]!;
      const nearIm = from[b + 1]! + from[e + 1]!;
      const farRe = from[c]! + from[d]!;
      const farIm = from[c + 1]! + from[d + 1]!;
      const nearGapRe = from[b]! - from[e]!;
      const nearGapIm = from[b + 1]! - from[e + 1]!;
      const farGapRe = from[c]! - from[d]!;
      const farGapIm = from[c + 1]! - from[d + 1]!;
      // The cosine part `re1`, `im1` serves results 1 and 4, and `re2`, `im2` serves 2 and 3;
      // within each couple only the sign of the sine part differs.
      const re1 = from[a]! + COS_FIFTH * nearRe + COS_TWO_FIFTHS * farRe;
      const im1 = from[a + 1]! + COS_FIFTH * nearIm + COS_TWO_FIFTHS * farIm;
      const re2 = from[a]! + COS_TWO_FIFTHS * nearRe + COS_FIFTH * farRe;
      const im2 = from[a + 1]! + COS_TWO_FIFTHS * nearIm + COS_FIFTH * farIm;
      const side1Re = SIN_FIFTH * nearGapRe + SIN_TWO_FIFTHS * farGapRe;
      const side1Im = SIN_FIFTH * nearGapIm + SIN_TWO_FIFTHS * farGapIm;
      // The minus comes from sin(8π / 5) = −sin(2π / 5).
      const side2Re = SIN_TWO_FIFTHS * nearGapRe - SIN_FIFTH * farGapRe;
      const side2Im = SIN_TWO_FIFTHS * nearGapIm - SIN_FIFTH * farGapIm;
      to[out] = from[a]! + nearRe + farRe;
      to[out + 1] = from[a + 1]! + nearIm + farIm;
      turnInto(to, out + next, re1 + side1Im, im1 - side1Re, turns, w);
      turnInto(to, out + 2 * next, re2 + side2Im, im2 - side2Re, turns, w + 2);
      turnInto(to, out + 3 * next, re2 - side2Im, im2 + side2Re, turns, w + 4);
      turnInto(to, out + 4 * next, re1 - side1Im, im1 + side1Re, turns, w + 6);
    }
  }
};

/**
 * Writes the product of re + i · im and the turn at `w`.
 */
function turnInto(
  to: Float64Array,
  out: number,
  re: number,
  im: number,
  turns: Float64Array,
  w: number,
): void {
  const cos = turns[w]!;
  const sin = turns[w + 1]!;
  to[out] = re * cos - im * sin;
  to[out + 1] = re * sin + im * cos;
}

/**
 * The keys are the radixes the constructor can choose; a new one needs a case there too.
 */
const butterflies = { 2: byTwo, 4: byFour, 5: byFive };
