/*
 * Decides which events go to the statistics service and which of their properties go along. Each
 * event name has a list of its own properties, and a shared list applies to them all; whatever is
 * in neither is left out. A change to what is sent is therefore a change to these tables.
 */
import type { CleanProperties } from './sanitize.ts';

export const CONTRACT_VERSION = 2;

/**
 * These are kept for each listed event, so the entries below name only what comes on top.
 */
const COMMON = ['event_id', 'app_version', 'app_channel', 'platform', 'platform_name', 'arch'];
const ERROR = ['error_area', 'error_code', 'reason'];

/** What the statistics service takes, and of each event only this. */
const CONTRACT = new Map<string, string[]>([
  ['first_app_opened', []],
  ['app_opened', []],
  [
    'requirements_ready',
    ['microphone_ready', 'macos_accessibility_ready', 'windows_paste_tool_ready', 'linux_paste_tool_ready'],
  ],
  ['model_ready', ['source', 'model', 'provider']],
  [
    'dictation_finished',
    [
      'session_id',
      'activation_mode',
      'trigger',
      'provider',
      'model',
      'audio_duration_ms',
      'raw_transcript_chars',
      'raw_transcript_words',
      'final_output_chars',
      'final_output_words',
      'output_method',
      'output_status',
      'success',
      'outcome',
      'total_latency_ms',
      'transcription_latency_ms',
      'output_latency_ms',
      ...ERROR,
    ],
  ],
  ['error_occurred', ['session_id', ...ERROR]],
  ['main_process_error', ERROR],
  ['renderer_process_gone', [...ERROR, 'exit_code']],
  ['app_crashed', [...ERROR, 'exit_code']],
]);

export interface TallyraEvent {
  name: string;
  event_id: string | null;
  properties: CleanProperties;
}

/** The event as the contract has it, or nothing when it has none. */
export function mapEvent(name: string, properties: CleanProperties): TallyraEvent | undefined {
  const own = CONTRACT.get(name);
  // An empty list isn't a missing one: 'app_opened' has [] and goes out with the common
  // properties, while an unlisted name ends here.
  if (!own) return undefined;
  // For 'app_opened', { platform: 'linux', is_packaged: true } keeps just the platform, as
  // is_packaged is in neither list.
  const kept = Object.entries(properties).filter(([key]) => COMMON.includes(key) || own.includes(key));
  // A given event_id appears twice, here and among the properties, because COMMON lists it;
  // without one this field is null.
  return {
    name,
    event_id: (properties.event_id as string | undefined) ?? null,
    properties: { contract_version: CONTRACT_VERSION, ...Object.fromEntries(kept) },
  };
}
