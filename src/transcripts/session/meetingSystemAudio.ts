/*
 * Asks how the machine's sound can be captured, starts the matching capture and reports what
 * really came of it. `plan` just asks; `start` takes that plan and returns it unchanged on
 * success, or a weaker one when a capture fails, so the caller must go on with the returned plan.
 * `stop` serves whichever way was taken.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import type { SystemAudioMode, SystemAudioStrategy } from '../../meetings/common/systemAudioAccess.ts';
import type { createSystemAudio } from '../../meetings/systemAudio/createSystemAudio.ts';
import type { SystemAudioListener } from '../../meetings/systemAudio/systemAudioCapture.ts';

export interface SystemAudioPlan {
  systemAudioMode: SystemAudioMode;
  /** Who captures: a program beside us, the page, or nobody. */
  systemAudioStrategy: SystemAudioStrategy;
}

type SystemAudio = Pick<
  ReturnType<typeof createSystemAudio>,
  'audioTapManager' | 'linuxPortalAudioManager' | 'getSystemAudioAccess'
>;

/** What the machine plays during a meeting, in the way that this system has for it. */
export class MeetingSystemAudio {
  readonly #systemAudio: SystemAudio;

  constructor(systemAudio: SystemAudio) {
    this.#systemAudio = systemAudio;
  }

  async plan(): Promise<SystemAudioPlan> {
    const { mode, strategy } = await this.#systemAudio.getSystemAudioAccess();
    return { systemAudioMode: mode, systemAudioStrategy: strategy };
  }

  /** Answers what holds then: without the program beside us the page has to capture, or the meeting has one side. */
  async start(plan: SystemAudioPlan, listener: SystemAudioListener): Promise<SystemAudioPlan> {
    const { audioTapManager, linuxPortalAudioManager } = this.#systemAudio;
    // A failed tap becomes 'unsupported' and not an error: the meeting goes on without the other
    // side's sound. A rejection here would make the whole start fail.
    if (plan.systemAudioMode === 'native') {
      try {
        await audioTapManager.start(listener);
      } catch (error) {
        warn('Native system audio tap failed in local meeting mode, falling back to mic-only', error);
        return { systemAudioMode: 'unsupported', systemAudioStrategy: 'unsupported' };
      }
    }
    if (plan.systemAudioStrategy === 'portal-helper') {
      try {
        const onWarning = ({ code, message }: { code?: string; message?: string }) =>
          debugLogger.warn('Linux portal system audio warning', { code, message }, 'meeting');
        await linuxPortalAudioManager.start({ ...listener, onWarning });
      } catch (error) {
        warn('Linux portal helper failed in local meeting mode, falling back to browser portal', error);
        // The mode stays as planned and just the strategy changes, so the caller still counts on
        // system sound, now captured by the page.
        return { ...plan, systemAudioStrategy: 'browser-portal' };
      }
    }
    return plan;
  }

  async stop(): Promise<void> {
    const { audioTapManager, linuxPortalAudioManager } = this.#systemAudio;
    // Both are stopped without noting which one ran, and a rejection from either is swallowed.
    await Promise.allSettled([audioTapManager.stop(), linuxPortalAudioManager.stop()]);
  }
}

const warn = (message: string, error: unknown) =>
  debugLogger.warn(message, { error: (error as Error).message }, 'meeting');
