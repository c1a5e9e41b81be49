import { createHash } from 'node:crypto';
import { getExactPcmBuffer, getPcmChunkRanges } from './chunkedRecognition.ts';
import type { UnfinishedRecording } from './common/speechChannels.ts';
import { readSamples } from './wavReader.ts';

interface Answer {
  text: string;
}

interface RecordingUnderWay {
  /** 16-bit samples, as they came. */
  parts: Uint8Array[];
  /** What has come since the last border. */
  rest: Uint8Array;
  /** What the recogniser says of each piece, by its content; nothing if it failed. */
  answers: Map<string, Promise<Answer | undefined>>;
  /** Its page died, and the next one has it. */
  isTaken: boolean;
}

const contentOf = (pcm: Uint8Array) => createHash('sha256').update(pcm).digest('base64');

/**
 * What is being dictated at this moment. Each piece is recognised as soon as it is complete, so that only the last one
 * is left at the end, however long somebody spoke. Nothing of it is ever written to disk.
 */
export class RecordingsUnderWay {
  readonly #recordings = new Map<string, RecordingUnderWay>();
  readonly #recognise: (pcm: Uint8Array) => Promise<Answer>;
  readonly #getMaxChunkSamples: () => number;

  constructor(recognise: (pcm: Uint8Array) => Promise<Answer>, getMaxChunkSamples: () => number) {
    this.#recognise = recognise;
    this.#getMaxChunkSamples = getMaxChunkSamples;
  }

  add(id: string, samples: Uint8Array): void {
    const recording: RecordingUnderWay = this.#recordings.get(id) ?? {
      parts: [],
      rest: new Uint8Array(),
      answers: new Map(),
      isTaken: false,
    };
    this.#recordings.set(id, recording);
    recording.parts.push(samples);
    recording.rest = Buffer.concat([recording.rest, samples]);
    if (recording.rest.length / 2 > this.#getMaxChunkSamples()) this.#recogniseAhead(recording);
  }

  /** The answer to a piece that was recognised ahead, or is being. */
  async recall(piece: Uint8Array): Promise<Answer | undefined> {
    const content = contentOf(piece);
    for (const { answers } of this.#recordings.values()) {
      const answer = await answers.get(content);
      if (answer) return answer;
    }
  }

  end(id: string): void {
    this.#recordings.delete(id);
  }

  /** For a page that comes after one that died. What was taken before has killed a second page, and must not a third. */
  takeUnfinished(): UnfinishedRecording[] {
    for (const [id, { isTaken }] of this.#recordings) if (isTaken) this.#recordings.delete(id);
    return Array.from(this.#recordings, ([id, recording]) => {
      recording.isTaken = true;
      return { id, samples: new Uint8Array(Buffer.concat(recording.parts)) };
    });
  }

  #recogniseAhead(recording: RecordingUnderWay): void {
    const pcm = readSamples(recording.rest);
    const ranges = getPcmChunkRanges(pcm, this.#getMaxChunkSamples());
    const unfinished = ranges.pop();
    recording.rest = recording.rest.subarray((unfinished?.start ?? 0) * 2);
    for (const { start, end } of ranges) {
      const piece = getExactPcmBuffer(pcm, start, end);
      const answer = this.#recognise(piece).catch(() => undefined);
      recording.answers.set(contentOf(piece), answer);
    }
  }
}
