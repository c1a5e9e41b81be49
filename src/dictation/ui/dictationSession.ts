/*
 * Follows one dictation from the hotkey to its outcome, and reports the steps to telemetry. A
 * result with text is pasted, measured and saved; any other result is explained and, where it
 * matters, shown to the user. Both ways, like a cancellation, clear or complete the preview and
 * end in one closing event. Sessions may overlap, so a module variable remembers the newest, and
 * an older one leaves the preview alone.
 */
import { logger } from '../../base/ui/logger.ts';
import { trackTelemetryEvent } from '../../base/ui/telemetry.ts';
import type { PasteOutcome } from '../../output/common/outputChannels.ts';
import { i18n } from '../../settings/ui/i18n.ts';
import type { DictationOwner } from './audioManager.ts';
import { saveFailedTranscription, saveTranscription } from './history.ts';
import type { DictationResult } from './processAudio.ts';
import { type Notify, toNotice } from './recordingErrors.ts';
import {
  describeAudio,
  describeText,
  describeTranscription,
  explainMissingText,
  getOutputMethod,
  getOutputStatus,
  isLongEnoughToCount,
  type TextResult,
} from './sessionTelemetry.ts';

export type ActivationMode = 'toggle' | 'hold' | 'unknown';

/** Whoever spoke last is the one whose text the preview shows. */
let latest: DictationSession | undefined;

/** One dictation, from its start to its text in the focused application, and what the statistics hear of it. */
export class DictationSession implements DictationOwner {
  /**
   * Latency in the closing event counts from here, so it includes the time spent speaking.
   */
  readonly #startedAt = performance.now();
  readonly #identity: Record<string, string>;
  readonly #notify: Notify;
  #isFinished = false;
  #isTextMissed = true;

  /**
   * Creating a session has effects at once: it takes over the preview from the one before and
   * sends the first event.
   */
  constructor(activationMode: ActivationMode, notify: Notify) {
    latest = this;
    this.#notify = notify;
    this.#identity = {
      session_id: crypto.randomUUID(),
      activation_mode: activationMode,
      trigger: 'hotkey',
    };
    this.#track('dictation_started');
  }

  /** It may have begun by accident. */
  expectNothing(): void {
    // This silences just the notice that nothing was heard. A failed transcription is still shown,
    // and telemetry is unchanged.
    this.#isTextMissed = false;
  }

  /**
   * Text that tidying has emptied, such as a lone "э", arrives with the kind 'text' but ends like
   * a dictation without any.
   */
  onTranscriptionComplete(result: DictationResult): void {
    if (result.kind === 'text' && result.text) void this.#deliver(result);
    else this.#endWithoutText(result);
  }

  onCancelled(): void {
    this.#endPreview('');
    const status = 'cancelled';
    this.#finish('cancelled', { status, stop_reason: status, transcribed: false, output_attempted: false });
  }

  /**
   * The paste is started first and awaited later, so the preview and two events go out while it is
   * running. The order of events stays captured, transcribed, output attempted, then the ending.
   */
  async #deliver(result: TextResult): Promise<void> {
    const { text, rawText, recording } = result;
    const pastingSince = performance.now();
    const pasting = this.#paste(text); // before all else: somebody waits for it
    this.#endPreview(text);
    const transcription = {
      ...describeAudio(result),
      ...describeTranscription(result),
      ...describeText(result),
    };
    this.#trackCaptured(result);
    this.#track('dictation_transcribed', { ...transcription, status: 'text', transcribed: true });

    // A rejected paste arrives here as undefined, which is read as 'failed'.
    const outputStatus = getOutputStatus(await pasting);
    const pasteMs = Math.round(performance.now() - pastingSince);
    void logger.info('Paste timing', { pasteMs, source: 'corvena', textLength: text.length }, 'streaming');
    const isDelivered = outputStatus !== 'failed';
    const counts = isLongEnoughToCount(result);
    // The spread comes first because `total_latency_ms` is replaced: the transcription measured
    // from the stop of the recording, this one from the start of the session. Success also needs
    // enough audio: 400 ms of speech that was pasted gives the status 'succeeded' but `success:
    // false`.
    const output = {
      ...transcription,
      transcribed: true,
      output_method: getOutputMethod(outputStatus),
      output_status: outputStatus,
      output_latency_ms: pasteMs,
      total_latency_ms: this.#getElapsedMs(),
      success: isDelivered && counts,
      status: isDelivered ? 'succeeded' : 'failed',
      output_attempted: true,
    };
    this.#track('dictation_output_attempted', output);
    if (isDelivered) {
      // A recording under the limit sends neither the success nor the error event, yet its ending
      // still tells what happened.
      if (counts) this.#track('dictation_output_succeeded', output);
      this.#finish('succeeded', output);
    } else {
      const error = { error_area: 'paste', error_code: 'OUTPUT_FAILED' };
      if (counts)
        this.#track('error_occurred', { ...output, ...error, safe_message: 'Dictation output failed' });
      this.#finish('output_failed', { ...output, ...error });
    }
    // The text is kept even when the paste failed, so it can still be in the history.
    void saveTranscription(recording, text, rawText);
  }

  /**
   * Turns a rejected paste into a notice and resolves to undefined, which the caller takes for a
   * failure. The notice keeps its translated title, but the message of the error replaces the
   * translated description.
   */
  async #paste(text: string): Promise<PasteOutcome | undefined> {
    try {
      const options = { restoreClipboard: true, allowClipboardFallback: true, followsDictation: true };
      return await globalThis.bridge.pasteText(text, options);
    } catch (error) {
      void logger.error('Paste failed', { error }, 'clipboard');
      // The main process says what this desktop lacks.
      this.#notify({ ...toNotice({ title: 'Paste Error' }, i18n.t), description: (error as Error).message });
    }
  }

  /**
   * Handles skipped, empty and failed results. The error is reported for a failure of whatever
   * length, but for the others only from 500 ms of audio on; too-short audio has no error to
   * report.
   */
  #endWithoutText(result: DictationResult): void {
    this.#endPreview('');
    const { outcome, status, reason, error } = explainMissingText(result, i18n.t);
    const audio = describeAudio(result);
    // The engine did its work when all that it wrote was tidied away.
    const blame = result.kind === 'no-text' || result.kind === 'failed' ? error : undefined;
    const ending = { ...audio, status, transcribed: false, reason, ...blame };
    this.#trackCaptured(result);
    // A skipped result carries no latency, so there is no transcription to describe.
    if (result.kind !== 'skipped') {
      this.#track('dictation_transcribed', { ...ending, ...describeTranscription(result) });
    }
    if (error && (result.kind === 'failed' || isLongEnoughToCount(result))) {
      this.#track('error_occurred', { ...audio, ...error });
    }
    this.#finish(outcome, { ...ending, output_attempted: false });

    // The user spoke, or thinks so, and sees nothing come of it.
    if (result.kind !== 'failed' && this.#isTextMissed && isLongEnoughToCount(result)) {
      this.#notify({
        title: i18n.t('hooks.audioRecording.noAudio.title'),
        description: i18n.t('hooks.audioRecording.noAudio.description'),
      });
    }
    // A failure has its own notice, hence the exclusion above. Without a recording, as when
    // stopping the capture failed, there is nothing to keep.
    if (result.kind === 'failed') {
      const { code, messageKey, message: description } = result.error;
      this.#notify(toNotice({ title: 'Transcription Error', code, messageKey, description }, i18n.t));
      if (result.recording) void saveFailedTranscription(result.recording, result.error);
    }
  }

  /**
   * When a second dictation starts while the first is still being transcribed, the first must not
   * close the preview of the second.
   */
  #endPreview(text: string): void {
    if (latest === this) void globalThis.bridge.completeDictationPreview({ text });
  }

  #trackCaptured(result: DictationResult): void {
    if (result.recording) {
      this.#track('dictation_audio_captured', { ...describeAudio(result), status: 'captured' });
    }
  }

  /**
   * The first ending wins and later ones are dropped, so a session has one closing event.
   * Properties may replace the elapsed time, as a delivered text does, but not the outcome.
   */
  #finish(outcome: string, properties: Record<string, unknown>): void {
    if (this.#isFinished) return;
    this.#isFinished = true;
    this.#track('dictation_finished', { total_latency_ms: this.#getElapsedMs(), ...properties, outcome });
  }

  #track(event: string, properties: Record<string, unknown> = {}): void {
    // The identity is spread last, so no property can replace the session's id.
    void trackTelemetryEvent(event, { ...properties, ...this.#identity });
  }

  #getElapsedMs = (): number => Math.round(performance.now() - this.#startedAt);
}
