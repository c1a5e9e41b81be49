import type { MeterReading } from './audioLevel.ts';

const SILENCE_RMS_THRESHOLD = 0.002;
const SPEECH_WINDOW_RMS_THRESHOLD = 0.003;
const SPEECH_WINDOW_PEAK_THRESHOLD = 0.02;
/** This loud at any moment, a recording counts as speech even without a peak. */
const STRONG_SPEECH_RMS_THRESHOLD = 0.006;

/** What the meter has heard during one recording. */
export interface SpeechGateState {
  peakRms: number;
  peakAmplitude: number;
  windowCount: number;
  speechWindowCount: number;
  consecutiveSpeechWindows: number;
  maxConsecutiveSpeechWindows: number;
}

type SpeechGateReason = 'unavailable' | 'silence' | 'insufficient_speech' | 'speech_detected';

export const createLocalSpeechGateState = (): SpeechGateState => ({
  peakRms: 0,
  peakAmplitude: 0,
  windowCount: 0,
  speechWindowCount: 0,
  consecutiveSpeechWindows: 0,
  maxConsecutiveSpeechWindows: 0,
});

export function recordLocalSpeechWindow(state: SpeechGateState, { rms, peak }: MeterReading): void {
  const isSpeech = rms >= SPEECH_WINDOW_RMS_THRESHOLD && peak >= SPEECH_WINDOW_PEAK_THRESHOLD;
  state.windowCount++;
  state.peakRms = Math.max(state.peakRms, rms);
  state.peakAmplitude = Math.max(state.peakAmplitude, peak);
  state.speechWindowCount += isSpeech ? 1 : 0;
  state.consecutiveSpeechWindows = isSpeech ? state.consecutiveSpeechWindows + 1 : 0;
  state.maxConsecutiveSpeechWindows = Math.max(
    state.maxConsecutiveSpeechWindows,
    state.consecutiveSpeechWindows,
  );
}

/** What a recording seems to hold. Only `silence` is certain enough not to ask the speech engine. */
export function getLocalSpeechGateDecision(state: SpeechGateState): SpeechGateReason {
  if (state.windowCount === 0) return 'unavailable';
  if (state.peakRms < SILENCE_RMS_THRESHOLD) return 'silence';
  const isSpeech = state.speechWindowCount > 0 || state.peakRms >= STRONG_SPEECH_RMS_THRESHOLD;
  return isSpeech ? 'speech_detected' : 'insufficient_speech';
}
