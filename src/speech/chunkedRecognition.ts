import { mergeTranscriptChunk } from './transcriptSeams.ts';
import { TARGET_SAMPLE_RATE } from './wavReader.ts';

const MAX_TRANSCRIPTION_CHUNK_SECONDS = 25;
/** Beyond some 200 seconds in one piece the encoder fails, and may take its process with it. */
export const MAX_TRANSCRIPTION_CHUNK_SAMPLES = TARGET_SAMPLE_RATE * MAX_TRANSCRIPTION_CHUNK_SECONDS;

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

export function getPcmChunkRanges(
  sampleCount: number,
  maxChunkSamples = MAX_TRANSCRIPTION_CHUNK_SAMPLES,
): { start: number; end: number }[] {
  if (!Number.isInteger(sampleCount) || sampleCount < 0) {
    throw new Error('sampleCount must be a non-negative integer');
  }
  if (!Number.isInteger(maxChunkSamples) || maxChunkSamples <= 0) {
    throw new Error('maxChunkSamples must be a positive integer');
  }
  return Array.from({ length: Math.ceil(sampleCount / maxChunkSamples) }, (_, index) => ({
    start: index * maxChunkSamples,
    end: Math.min((index + 1) * maxChunkSamples, sampleCount),
  }));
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
  const ranges = getPcmChunkRanges(pcm.length, maxChunkSamples);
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
