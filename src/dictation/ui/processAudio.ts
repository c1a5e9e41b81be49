/*
 * Turns a finished capture into one of four results. It stops the capture, sorts out audio that is
 * too short or silent, sends the rest to the engine and tidies the answer. Whatever is thrown on
 * the way becomes a result too, so the caller needs no error handling of its own, just a look at
 * `kind`.
 */
import { logger } from '../../base/ui/logger.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import { type Capture, MIN_TRANSCRIBABLE_DURATION_MS, type Recording } from './capture.ts';
import { normalizeTranscriptionText } from './normalizeTranscriptionText.ts';
import { getLocalSpeechGateDecision } from './speechGate.ts';
import { type TranscriptionError, type TranscriptionSettings, transcribe } from './transcribe.ts';

const MIN_TRANSCRIBABLE_AUDIO_BYTES = 512;

/** What became of a recording. */
export type DictationResult =
  /** There was nothing to transcribe. */
  | { kind: 'skipped'; reason: 'too-short-audio' | 'silence' | 'no-audio-detected'; recording: Recording }
  /** The tidied text may be empty. The engine took a part of the latency. */
  | { kind: 'text'; text: string; rawText: string; recording: Recording; engineMs: number; latencyMs: number }
  /** The engine wrote nothing. */
  | { kind: 'no-text'; recording: Recording; latencyMs: number }
  | { kind: 'failed'; error: TranscriptionError; recording?: Recording; latencyMs: number };

/** Ends a recording and has it turned into text. Never fails. */
export async function processAudio(
  capture: Capture,
  settings: TranscriptionSettings,
): Promise<DictationResult> {
  // The clock starts before the capture is stopped, so the latency includes the making of the
  // recording.
  const startedAt = performance.now();
  const getLatency = () => Math.round(performance.now() - startedAt);
  // Declared outside the `try` so that the `catch` can hand on the audio, or tell that stopping
  // the capture had already failed.
  let recording: Recording | undefined;
  try {
    recording = await capture.stop();
    const audio = { audioDurationMs: recording.durationMs, audioSizeBytes: recording.wav.length };
    // Length is checked before the speech gate, so a very short silent recording is reported as
    // too short, not as silence.
    if (isTooShort(recording)) {
      const limits = { MIN_TRANSCRIBABLE_AUDIO_BYTES, MIN_TRANSCRIBABLE_DURATION_MS };
      void logger.info('Skipping transcription for too-short audio', { ...audio, ...limits }, 'audio');
      return { kind: 'skipped', reason: 'too-short-audio', recording };
    }
    // What may yet be quiet speech is left to the engine.
    const reason = getLocalSpeechGateDecision(recording.speech);
    // 'unavailable' and 'insufficient_speech' go on to the engine, just as detected speech does.
    if (reason === 'silence') {
      void logger.info('Speech gate skipped transcription', { reason, ...recording.speech }, 'audio');
      return { kind: 'skipped', reason, recording };
    }

    const askedAfter = getLatency();
    const rawText = await transcribe(recording.wav, settings);
    const latencyMs = getLatency();
    // This looks at the raw text. An answer of "э..." passes and is tidied to an empty string, so
    // it remains a 'text' result with its engine time.
    if (!rawText.trim()) {
      void logger.info('Pipeline completed without transcribed text', { ...audio, latencyMs }, 'audio');
      return { kind: 'no-text', recording, latencyMs };
    }
    const text = normalizeTranscriptionText(rawText);
    // If the engine was asked after 40 ms and the answer was there after 900 ms, it took 860 ms.
    const engineMs = latencyMs - askedAfter;
    const timing = {
      mode: 'corvena',
      model: CORVENA_TRANSCRIPTION_MODEL,
      ...audio,
      outputTextLength: text.length,
      transcriptionProcessingDurationMs: engineMs,
      roundTripDurationMs: latencyMs,
    };
    void logger.info('Pipeline timing', timing, 'performance');
    return { kind: 'text', text, rawText, recording, engineMs, latencyMs };
  } catch (error) {
    // The message is compared word for word, so changing it where it is thrown would turn this
    // quiet skip into a failure. A skipped result must have a recording, hence the first
    // condition.
    if (recording && (error as Error).message === 'No audio detected') {
      return { kind: 'skipped', reason: 'no-audio-detected', recording };
    }
    const latencyMs = getLatency();
    void logger.error('Pipeline failed', { latencyMs, error }, 'performance');
    return { kind: 'failed', error: error as TranscriptionError, recording, latencyMs };
  }
}

/**
 * Falling below either limit is enough; a value equal to the limit passes.
 */
const isTooShort = ({ wav, durationMs }: Recording) =>
  wav.length < MIN_TRANSCRIBABLE_AUDIO_BYTES || durationMs < MIN_TRANSCRIBABLE_DURATION_MS;
