/*
 * Translates dictation results into the properties and codes that telemetry receives. The
 * describing functions yield flat objects that the session spreads together into its events, so
 * where keys coincide the later one wins. Others judge the result: whether it is long enough to
 * count, why there is no text, and how the paste ended.
 */
import type { TFunction } from 'i18next';
import type { PasteOutcome } from '../../output/common/outputChannels.ts';
import { CORVENA_TRANSCRIPTION_MODEL } from '../../speech/common/corvenaEndpoints.ts';
import type { DictationResult } from './processAudio.ts';
import { getRecordingErrorTitle } from './recordingErrors.ts';

/** A shorter recording was a touch of the key by accident: neither a success nor a failure. */
const MIN_TELEMETRY_SUCCESS_AUDIO_MS = 500;

type Result<Kind extends DictationResult['kind']> = Extract<DictationResult, { kind: Kind }>;
export type TextResult = Result<'text'>;

/**
 * 499 ms doesn't count and 500 ms does. A failure without a recording counts, as nothing shows
 * that it was an accident.
 */
export const isLongEnoughToCount = ({ recording }: DictationResult): boolean =>
  recording === undefined || recording.durationMs >= MIN_TELEMETRY_SUCCESS_AUDIO_MS;

/**
 * After a failure nobody knows, hence null and not false. Text that was tidied away still counts
 * as speech.
 */
const speechDetected = { skipped: false, text: true, 'no-text': true, failed: null };

export const describeAudio = (result: DictationResult) => ({
  audio_duration_ms: result.recording?.durationMs ?? null,
  audio_size_bytes: result.recording?.wav.length ?? null,
  speech_detected: speechDetected[result.kind],
  stop_reason:
    result.kind === 'skipped' && result.reason === 'too-short-audio' ? 'too_short' : 'user_stopped',
});

/**
 * Results without their own engine time report the whole latency for both. With `engineMs` 860 and
 * `latencyMs` 900, the two values stay apart.
 */
export const describeTranscription = ({
  latencyMs,
  engineMs = latencyMs,
}: {
  latencyMs: number;
  engineMs?: number;
}) => ({
  provider: 'corvena',
  model: CORVENA_TRANSCRIPTION_MODEL,
  transcription_latency_ms: engineMs,
  total_latency_ms: latencyMs,
});

export function textMetrics(text: string): { chars: number; words: number } {
  const trimmed = text.trim();
  // Splitting an empty string gives one empty part, so without the check no text would count as
  // one word. " a  b " has 4 characters and 2 words.
  return { chars: trimmed.length, words: trimmed ? trimmed.split(/\s+/).length : 0 };
}

/**
 * Comparing the two shows what tidying removed: "э, yes." has 7 characters in 2 words, and its
 * final "yes" has 3 in 1.
 */
export function describeText({ text, rawText }: TextResult) {
  const [raw, final] = [textMetrics(rawText), textMetrics(text)];
  return {
    raw_transcript_chars: raw.chars,
    raw_transcript_words: raw.words,
    final_output_chars: final.chars,
    final_output_words: final.words,
  };
}

/** Why a dictation ended without a text to insert. */
interface MissingText {
  outcome: 'too_short' | 'silence' | 'no_audio' | 'no_text' | 'transcription_failed';
  status: 'skipped' | 'empty' | 'failed';
  reason?: string;
  error?: { error_area: 'transcription'; error_code: string; safe_message: string };
}

const skippedOutcomes = {
  'too-short-audio': 'too_short',
  silence: 'silence',
  'no-audio-detected': 'no_audio',
} as const;

/**
 * The 'text' case is meant for text that tidying emptied. It shares its outcome with 'no-text',
 * and just the error code tells them apart. Of the skipped ones, silence alone carries an error.
 */
export function explainMissingText(result: DictationResult, t: TFunction): MissingText {
  const error = (error_code: string, safe_message = 'No transcribed text') =>
    ({ error_area: 'transcription', error_code, safe_message }) as const;
  switch (result.kind) {
    case 'skipped': {
      const { reason } = result;
      const outcome = skippedOutcomes[reason];
      return { outcome, status: 'skipped', reason, error: reason === 'silence' ? error(reason) : undefined };
    }
    case 'text':
      return { outcome: 'no_text', status: 'empty', reason: 'no_text', error: error('NO_TRANSCRIBED_TEXT') };
    case 'no-text':
      return { outcome: 'no_text', status: 'empty', reason: 'no_text', error: error('no_text') };
    case 'failed': {
      const title = 'Transcription Error';
      const { code } = result.error;
      const shownTitle = getRecordingErrorTitle({ title, code }, t);
      // Without a code the untranslated title stands in, so the code doesn't depend on the user's
      // language. The message does: it is the title the user sees, for example the one for
      // `OFFLINE`.
      return { outcome: 'transcription_failed', status: 'failed', error: error(code ?? title, shownTitle) };
    }
  }
}

type OutputStatus = 'inserted_verified' | 'inserted_unverified' | 'clipboard_fallback' | 'failed';

/** Without an outcome the request itself failed. */
export function getOutputStatus(outcome: PasteOutcome | undefined): OutputStatus {
  // The fallback is checked first, so it wins even if the outcome also says that the text was
  // inserted.
  if (outcome?.fallback) return 'clipboard_fallback';
  if (!outcome?.inserted) return 'failed';
  return outcome.verified ? 'inserted_verified' : 'inserted_unverified';
}

/**
 * A failed output is counted under 'paste', the method that was tried.
 */
export const getOutputMethod = (status: OutputStatus): 'clipboard' | 'paste' =>
  status === 'clipboard_fallback' ? 'clipboard' : 'paste';
