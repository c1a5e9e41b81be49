import { logger } from '../../base/ui/logger.ts';
import type { Capture, Recording } from './capture.ts';
import { normalizeTranscriptionText } from './normalizeTranscriptionText.ts';
import { getLocalSpeechGateDecision } from './speechGate.ts';
import { type TranscriptionError, type TranscriptionSettings, transcribe } from './transcribe.ts';

const MIN_TRANSCRIBABLE_AUDIO_BYTES = 512;
const MIN_TRANSCRIBABLE_DURATION_MS = 200;

/** What became of a recording. */
export type DictationResult =
  /** The engine was not asked. */
  | { kind: 'skipped'; reason: 'too-short-audio' | 'silence'; recording: Recording }
  /** The tidied text may be empty. */
  | { kind: 'text'; text: string; rawText: string; recording: Recording; latencyMs: number }
  /** The engine wrote nothing. */
  | { kind: 'no-text'; recording: Recording; latencyMs: number }
  | { kind: 'failed'; error: TranscriptionError; recording?: Recording; latencyMs: number };

/** Ends a recording and has it turned into text. Never fails. */
export async function processAudio(
  capture: Capture,
  settings: TranscriptionSettings,
): Promise<DictationResult> {
  const startedAt = performance.now();
  const getLatency = () => Math.round(performance.now() - startedAt);
  let recording: Recording | undefined;
  try {
    recording = await capture.stop();
    const audio = { audioDurationMs: recording.durationMs, audioSizeBytes: recording.wav.length };
    if (isTooShort(recording)) {
      void logger.info('Skipping transcription for too-short audio', audio, 'audio');
      return { kind: 'skipped', reason: 'too-short-audio', recording };
    }
    // What may yet be quiet speech is left to the engine.
    if (getLocalSpeechGateDecision(recording.speech) === 'silence') {
      void logger.info('Speech gate skipped transcription', { ...recording.speech }, 'audio');
      return { kind: 'skipped', reason: 'silence', recording };
    }

    const rawText = await transcribe(recording.wav, settings);
    const latencyMs = getLatency();
    void logger.info('Pipeline timing', { ...audio, roundTripDurationMs: latencyMs }, 'performance');
    if (!rawText.trim()) return { kind: 'no-text', recording, latencyMs };
    return { kind: 'text', text: normalizeTranscriptionText(rawText), rawText, recording, latencyMs };
  } catch (error) {
    const latencyMs = getLatency();
    void logger.error('Pipeline failed', { latencyMs, error }, 'performance');
    return { kind: 'failed', error: error as TranscriptionError, recording, latencyMs };
  }
}

const isTooShort = ({ wav, durationMs }: Recording) =>
  wav.length < MIN_TRANSCRIBABLE_AUDIO_BYTES || durationMs < MIN_TRANSCRIBABLE_DURATION_MS;
