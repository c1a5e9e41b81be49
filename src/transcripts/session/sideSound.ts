import { findBorder } from '../../speech/chunkedRecognition.ts';
import { readSamples, TARGET_SAMPLE_RATE } from '../../speech/wavReader.ts';
import { downsample24kTo16k, MEETING_SAMPLE_RATE } from '../audioUtils.ts';

const BYTES_PER_SECOND = MEETING_SAMPLE_RATE * 2;
const SEARCHED = 2 * TARGET_SAMPLE_RATE;

interface Chunk {
  pcm: Buffer;
  /** When it arrived, in epoch milliseconds. */
  at: number;
  /** It was the person at the microphone, whatever the machine played meanwhile. */
  isOwnVoice: boolean;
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
  ownVoiceSeconds: number;
}

/** The sound of one side of a meeting that is still to be recognised. */
export class SideSound {
  #chunks: Chunk[] = [];
  #bytesTaken = 0;

  add(pcm: Buffer, isOwnVoice = false): void {
    this.#chunks.push({ pcm, at: Date.now(), isOwnVoice });
  }

  /**
   * What has arrived, up to the quietest moment of its last seconds: the rest may be half a word. The last piece is
   * all there is.
   */
  take(isLast: boolean): Piece | undefined {
    const pcm = Buffer.concat(this.#chunks.map((chunk) => chunk.pcm));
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
      ownVoiceSeconds: taken.reduce((sum, chunk) => sum + (chunk.isOwnVoice ? secondsOf(chunk) : 0), 0),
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
