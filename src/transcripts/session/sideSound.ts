import { findBorder } from '../../speech/chunkedRecognition.ts';
import { readSamples, TARGET_SAMPLE_RATE } from '../../speech/wavReader.ts';
import { downsample24kTo16k, MEETING_SAMPLE_RATE, rmsOf } from '../audioUtils.ts';

const BYTES_PER_SECOND = MEETING_SAMPLE_RATE * 2;
const SEARCHED = 2 * TARGET_SAMPLE_RATE;
/** What goes before or after the loud part of a word is quieter than it. */
const WORD_MARGIN_MS = 250;
/** A quieter sound may be anything. */
const LEAST_VOICE_RMS = 0.006;

interface Chunk {
  pcm: Buffer;
  /** When it arrived, in epoch milliseconds. */
  at: number;
  /** Whether the microphone heard no more in it than the loudspeakers. */
  isEcho(): boolean;
}

/** What is recognised in one go. */
export interface Piece {
  /** 16 bit at 16 kHz. */
  pcm: Buffer;
  /** In epoch milliseconds. */
  heardFrom: number;
  heardUntil: number;
  /** In seconds since the first sound of this side. */
  start: number;
  end: number;
  /** For how long somebody spoke up, and not the loudspeakers. */
  voiceSeconds: number;
}

/** The sound of one side of a meeting that is still to be recognised. */
export class SideSound {
  #chunks: Chunk[] = [];
  #bytesTaken = 0;

  add(pcm: Buffer, isEcho = () => false): void {
    this.#chunks.push({ pcm, at: Date.now(), isEcho });
  }

  /**
   * What has arrived, up to the quietest moment of its last seconds: the rest may be half a word. The last piece is
   * all there is. Where nobody spoke but the loudspeakers, it is silent.
   */
  take(isLast: boolean): Piece | undefined {
    const voices = this.#chunks.filter((chunk) => !chunk.isEcho());
    const isBesideVoice = ({ at }: Chunk) =>
      voices.some((voice) => Math.abs(voice.at - at) <= WORD_MARGIN_MS);
    const pcm = Buffer.concat(
      this.#chunks.map((chunk) =>
        chunk.isEcho() && !isBesideVoice(chunk) ? Buffer.alloc(chunk.pcm.length) : chunk.pcm,
      ),
    );
    const samples = downsample24kTo16k(pcm);
    if (!samples.length) return undefined;
    const border = isLast ? Number.POSITIVE_INFINITY : findBorder(readSamples(samples), SEARCHED);
    // Two samples of one are as long as three of the other, and borders are even.
    const isWhole = border * 2 >= samples.length;
    const taken = this.#remove(isWhole ? pcm.length : border * 3);
    const start = this.#bytesTaken / BYTES_PER_SECOND;
    this.#bytesTaken += taken.reduce((sum, chunk) => sum + chunk.pcm.length, 0);
    const first = taken[0] as Chunk;
    return {
      pcm: isWhole ? samples : samples.subarray(0, border * 2),
      heardFrom: first.at - secondsOf(first) * 1000,
      heardUntil: (taken.at(-1) as Chunk).at,
      start,
      end: this.#bytesTaken / BYTES_PER_SECOND,
      voiceSeconds: taken.filter(isLoudVoice).reduce((sum, chunk) => sum + secondsOf(chunk), 0),
    };
  }

  /** Takes this many bytes from the oldest chunks, and the last of those in two. */
  #remove(bytes: number): Chunk[] {
    const taken: Chunk[] = [];
    let left = bytes;
    while (left > 0) {
      const chunk = this.#chunks.shift() as Chunk;
      taken.push({ ...chunk, pcm: chunk.pcm.subarray(0, left) });
      if (chunk.pcm.length > left) this.#chunks.unshift({ ...chunk, pcm: chunk.pcm.subarray(left) });
      left -= chunk.pcm.length;
    }
    return taken;
  }
}

const secondsOf = ({ pcm }: Chunk): number => pcm.length / BYTES_PER_SECOND;

const isLoudVoice = ({ pcm, isEcho }: Chunk): boolean =>
  !isEcho() && rmsOf(readSamples(pcm)) >= LEAST_VOICE_RMS;
