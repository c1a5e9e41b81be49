/*
 * Runs the Windows program either to watch a hotkey or, with `--capture`, to catch a new one.
 * startCapture races the program's readiness against its exit and a time limit, and answers a
 * failure of any of them with a reason rather than a rejection. Both uses share one place in the
 * base class, so a capture replaces the watched hotkey, and a later start ends the capture.
 */
import { once } from 'node:events';
import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { CAPTURE, type CaptureStart } from './keyListener.ts';
import { KeyListenerProgram } from './keyListenerProgram.ts';

/** The program also catches new hotkeys: Windows gives combinations with its own key, or Caps Lock, to no page. */
export class WindowsKeyManager extends KeyListenerProgram {
  constructor(findBinary = resolveBinaryPath) {
    super('Windows', () => findBinary('windows-key-listener.exe'));
  }

  async startCapture(limitMs = 2000): Promise<CaptureStart> {
    const child = this.run(CAPTURE, '--capture');
    if (!child) return fail('unavailable');
    if (this.serves(CAPTURE)) return { success: true };
    const settled = new AbortController();
    const { signal } = settled;
    // A child's 'exit' comes before its 'close', so the caller gets this reason and not the error
    // that the base class emits on 'close'.
    const ended = once(child, 'exit', { signal }).then(([code, by]) => fail(`listener-exited:${code}:${by}`));
    const ready = once(this, 'ready', { signal }).then(() =>
      this.serves(CAPTURE) ? { success: true } : ended,
    );
    const late = pause(limitMs, undefined, { signal }).then(() => {
      debugLogger.warn('The key listener is not ready to capture', { limitMs }, 'hotkey');
      // Stopped before the answer, so that a program that gets ready late catches nothing.
      this.stop();
      return fail('ready-timeout');
    });
    try {
      return await Promise.race([ended, ready, late]);
    } catch (error) {
      return fail((error as Error).message || 'listener-error');
    } finally {
      // Takes away the listeners and the timer of those that lost the race. Their rejections are
      // already handled by the race.
      settled.abort();
    }
  }
}

const fail = (reason: string): CaptureStart => ({ success: false, reason });
