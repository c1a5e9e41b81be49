/*
 * Asks the `defaults` command what the Fn key does on this Mac, and derives the default hotkey
 * from the answer. The output goes through parseAppleFnUsageType, which lets known values pass.
 * Just DO_NOTHING leads to the Globe key; another use, or none that could be read, leads to
 * RightOption.
 */
import { spawnSync } from 'node:child_process';

/** What macOS does when the Fn key is pressed alone. */
export const APPLE_FN_USAGE_TYPE = {
  DO_NOTHING: 0,
  CHANGE_INPUT_SOURCE: 1,
  SHOW_EMOJI_AND_SYMBOLS: 2,
  START_DICTATION: 3,
} as const;
export type AppleFnUsageType = (typeof APPLE_FN_USAGE_TYPE)[keyof typeof APPLE_FN_USAGE_TYPE];

export function parseAppleFnUsageType(value: unknown): AppleFnUsageType | undefined {
  const text = String(value ?? '').trim();
  // Only digits are let through, because Number('') is 0 and a missing value would pass for
  // DO_NOTHING. A number that isn't in the table, such as 7, gives undefined.
  return /^[0-9]+$/.test(text)
    ? Object.values(APPLE_FN_USAGE_TYPE).find((type) => type === Number(text))
    : undefined;
}

/** Asked anew each time, since people change it. Undefined when it was never set or can't be read. */
export function readAppleFnUsageType({
  platform = process.platform,
  run = spawnSync as (
    command: string,
    args: string[],
    options: { encoding: 'utf8'; timeout: number },
  ) => { status: number | null; stdout: string },
} = {}): AppleFnUsageType | undefined {
  if (platform !== 'darwin') return undefined;
  try {
    const setting = ['read', 'com.apple.HIToolbox', 'AppleFnUsageType'];
    const { status, stdout } = run('/usr/bin/defaults', setting, { encoding: 'utf8', timeout: 1000 });
    // A command that runs into the timeout has the status null, so it counts as unreadable too.
    return status === 0 ? parseAppleFnUsageType(stdout) : undefined;
  } catch {
    return undefined;
  }
}

export const isFnUsageAvailable = (type: AppleFnUsageType | undefined) =>
  type === APPLE_FN_USAGE_TYPE.DO_NOTHING;

export const getMacosDefaultHotkey = (type: AppleFnUsageType | undefined) =>
  isFnUsageAvailable(type) ? 'GLOBE' : 'RightOption';
