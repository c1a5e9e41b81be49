import { mergeTranscriptChunk } from './transcriptSeams.ts';
import { TARGET_SAMPLE_RATE } from './wavReader.ts';

const MAX_TRANSCRIPTION_CHUNK_SECONDS = 25;
/** Beyond some 200 seconds in one piece the encoder fails, and may take its process with it. */
export const MAX_TRANSCRIPTION_CHUNK_SAMPLES = TARGET_SAMPLE_RATE * MAX_TRANSCRIPTION_CHUNK_SECONDS;

/** One step of the encoder: what follows a border on it is heard as if there were none. */
const BORDER_STEP = 640;
/** Shorter ones lie within words, before a "t" or a "k". */
const HALF_PAUSE = 2 * BORDER_STEP;
/** In which hardly anybody speaks without a pause. */
const SEARCHED = TARGET_SAMPLE_RATE * 8;

export interface ChunkDescription {
  /** From 1. */
  chunkIndex: number;
  chunksTotal: number;
  samples: number;
  startSample: number;
  endSample: number;
}

export interface Recognition {
  text: string;
  chunksTotal: number;
}

type ChunkRequest = (pcm: Uint8Array, chunk: ChunkDescription) => Promise<{ text?: unknown }>;

/**
 * Where the next piece begins when speech goes on: at the quietest moment of this one's last seconds, the latest of
 * equals. Only the piece itself decides, so that one can be recognised while its speaker goes on.
 */
export function findBorder(piece: Float32Array, searched = SEARCHED): number {
  const latest = piece.length - (piece.length % BORDER_STEP) - HALF_PAUSE;
  let border = piece.length;
  let quietest = Number.POSITIVE_INFINITY;
  for (let at = Math.max(latest - searched, HALF_PAUSE); at <= latest; at += BORDER_STEP) {
    let energy = 0;
    for (let i = at - HALF_PAUSE; i < at + HALF_PAUSE; i++) energy += (piece[i] as number) ** 2;
    if (energy > quietest) continue;
    quietest = energy;
    border = at;
  }
  return border;
}

export function getPcmChunkRanges(
  pcm: Float32Array,
  maxChunkSamples = MAX_TRANSCRIPTION_CHUNK_SAMPLES,
): { start: number; end: number }[] {
  if (!Number.isInteger(maxChunkSamples) || maxChunkSamples <= 0) {
    throw new Error('maxChunkSamples must be a positive integer');
  }
  const ranges = [];
  for (let start = 0; start < pcm.length; ) {
    const longest = pcm.subarray(start, start + maxChunkSamples);
    const isLast = start + longest.length === pcm.length;
    const end = start + (isLast ? longest.length : findBorder(longest));
    ranges.push({ start, end });
    start = end;
  }
  return ranges;
}

/** The bytes of a range of samples, where they lie: the channel to the worker copies exactly these. */
export const getExactPcmBuffer = (pcm: Float32Array, start: number, end: number): Uint8Array =>
  new Uint8Array(pcm.buffer, pcm.byteOffset + start * 4, (end - start) * 4);

/** Recognises one chunk after another and joins their texts. One that fails, fails the whole. */
export async function transcribePcmInChunks(
  pcm: Float32Array,
  requestChunk: ChunkRequest,
  { maxChunkSamples = MAX_TRANSCRIPTION_CHUNK_SAMPLES } = {},
): Promise<Recognition> {
  const ranges = getPcmChunkRanges(pcm, maxChunkSamples);
  let text = '';
  let followsText = false;
  for (const [index, { start, end }] of ranges.entries()) {
    const reply = await requestChunk(getExactPcmBuffer(pcm, start, end), {
      chunkIndex: index + 1,
      chunksTotal: ranges.length,
      samples: end - start,
      startSample: start,
      endSample: end,
    });
    const chunkText = typeof reply?.text === 'string' ? reply.text.trim() : '';
    // A word can only be doubled where speech ran on over the border.
    text = followsText ? mergeTranscriptChunk(text, chunkText) : `${text} ${chunkText}`.trim();
    followsText = chunkText !== '';
  }
  return { text, chunksTotal: ranges.length };
}
