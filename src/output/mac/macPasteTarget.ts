/*
 * Remembers which application was in front, brings it back there, and reads its focused field
 * around a paste to judge whether the text arrived. captureTargetPid has to finish before
 * activateTargetPid, which relies on the process id stored by it; the snapshot and the check get
 * their pid from the caller instead. The snapshot taken before the paste is handed to
 * verifyPasteCompleted, which reads the field repeatedly and lets judgeField decide on each value.
 */
import { setTimeout as pause } from 'node:timers/promises';
import { askTool } from '../../base/runTool.ts';
import type { PasteVerification } from '../common/outputChannels.ts';
import { enableAccessibility, queryMacOSValue } from './focusedField.ts';
import type { VerificationOptions } from './pasteVerification.ts';

const CAPTURE_LIMIT_MS = 2000;
const ACTIVATION_LIMIT_MS = 1000;
/** The paste waits for both. */
const MACOS_PASTE_SNAPSHOT_AX_TIMEOUT_MS = 120;
const MACOS_PASTE_SNAPSHOT_QUERY_TIMEOUT_MS = 80;

const FRONTMOST =
  'ObjC.import("AppKit"); $.NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier';

const activate = (pid: number) => `ObjC.import("AppKit");
const application = $.NSRunningApplication.runningApplicationWithProcessIdentifier(${pid});
application.isNil() ? "not_found" : (application.activateWithOptions(2), "ok")`;

/** The field before the paste. */
export type PasteTargetSnapshot = { readable: true; value: string } | { readable: false };

/** The application that was in front when somebody pressed the hotkey: the text is for it. */
export class MacPasteTarget {
  lastTargetPid: number | undefined;
  readonly #env: NodeJS.ProcessEnv;

  constructor(env: NodeJS.ProcessEnv = process.env) {
    this.#env = env;
  }

  /** Until the answer is there, the one before counts. */
  async captureTargetPid(): Promise<void> {
    // No answer becomes an empty string, which parses to NaN. NaN > 0 is false, so the pid ends up
    // undefined, just as it does for 0 or a negative number.
    const pid = Number.parseInt((await this.#ask(FRONTMOST, CAPTURE_LIMIT_MS)) ?? '', 10);
    this.lastTargetPid = pid > 0 ? pid : undefined;
  }

  /** Brings it to the front again; false when that can't be done. */
  async activateTargetPid(): Promise<boolean> {
    const pid = this.lastTargetPid;
    return pid !== undefined && (await this.#ask(activate(pid), ACTIVATION_LIMIT_MS)) === 'ok';
  }

  async capturePasteTargetSnapshot(pid: number): Promise<PasteTargetSnapshot> {
    await enableAccessibility(pid, this.#env, MACOS_PASTE_SNAPSHOT_AX_TIMEOUT_MS);
    const value = await queryMacOSValue(pid, this.#env, MACOS_PASTE_SNAPSHOT_QUERY_TIMEOUT_MS);
    // An empty field is still readable, with '' as its value; only undefined stands for a field
    // that could not be read.
    return value === undefined ? { readable: false } : { readable: true, value };
  }

  /** Whether the text stands in the field now, and didn't stand there before. */
  async verifyPasteCompleted(
    pid: number,
    text: string,
    snapshot: PasteTargetSnapshot | undefined,
    { attempts = 3, delayMs = 250, queryTimeoutMs }: VerificationOptions = {},
  ): Promise<PasteVerification> {
    // Every string contains the empty one, so looking for it would prove nothing.
    if (text === '') return { inserted: true, retryable: false, reason: 'empty-text' };
    for (let attempt = 1; ; attempt++) {
      const startedAt = performance.now();
      const value = await queryMacOSValue(pid, this.#env, queryTimeoutMs);
      const query = { queryMs: Math.round(performance.now() - startedAt), queryTimeoutMs };
      const verdict = judgeField(value, text, snapshot);
      // Tested after the reading, so even attempts: 0 reads once. With the defaults, a field that
      // stays unchanged is read three times with two pauses of 250 ms; an unreadable one ends it
      // at once.
      if (verdict.inserted || value === undefined || attempt >= attempts) {
        return { ...verdict, ...query, attempts: attempt, length: value?.length };
      }
      await pause(delayMs);
    }
  }

  #ask(script: string, limitMs: number): Promise<string | undefined> {
    return askTool('osascript', ['-l', 'JavaScript', '-e', script], { limitMs, env: this.#env });
  }
}

export function judgeField(
  value: string | undefined,
  text: string,
  snapshot: PasteTargetSnapshot | undefined,
): Pick<PasteVerification, 'inserted' | 'retryable' | 'reason'> {
  const isUnchanged = snapshot?.readable && snapshot.value === value;
  if (value === undefined) return { inserted: false, retryable: false, reason: 'unreadable-after-paste' };
  // With 'ab' before the paste and 'b' as the text, 'abb' is verified, while 'ab' falls through to
  // 'unchanged'. Without a readable snapshot, finding the text is enough.
  if (value.includes(text) && !isUnchanged) return { inserted: true, retryable: false, reason: 'verified' };
  // Comes before the unchanged case, so a field that was empty and still is gets this reason and
  // is not retryable.
  if (value === '') return { inserted: false, retryable: false, reason: 'empty-focused-value' };
  if (isUnchanged) return { inserted: false, retryable: true, reason: 'unchanged' };
  return { inserted: false, retryable: false, reason: 'expected-text-not-found' };
}
