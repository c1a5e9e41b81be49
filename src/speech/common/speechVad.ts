import { clamp } from '../../base/common/clamp.ts';
import speechVad from './speechVad.json' with { type: 'json' };

/** How a voice-activity detector cuts speech into segments. */
export type SpeechVadConfig = typeof speechVad.DEFAULTS;
export type SpeechVadField = keyof SpeechVadConfig;

export const DEFAULT_SPEECH_VAD_CONFIG: Readonly<SpeechVadConfig> = Object.freeze({ ...speechVad.DEFAULTS });
const VAD_LIMITS = Object.freeze(speechVad.LIMITS);

/** A valid number for the field, whatever came in: its default where there is no number. */
export function clampVadField(field: SpeechVadField, value: unknown): number {
  const number = value === undefined || value === null || value === '' ? Number.NaN : Number(value);
  if (!Number.isFinite(number)) return DEFAULT_SPEECH_VAD_CONFIG[field];
  const { min, max, round } = VAD_LIMITS[field];
  const clamped = clamp(number, min, max);
  return round ? Math.round(clamped) : clamped;
}

export function sanitizeSpeechVadConfig(config: object = {}): SpeechVadConfig {
  const given = config as Partial<Record<SpeechVadField, unknown>>;
  const fields = Object.keys(DEFAULT_SPEECH_VAD_CONFIG) as SpeechVadField[];
  return Object.fromEntries(
    fields.map((field) => [field, clampVadField(field, given[field])]),
  ) as SpeechVadConfig;
}
