import { execFile } from 'node:child_process';
import { debugLogger } from '../../base/debugLogger.ts';

/** How the players of one system are told. */
export interface MediaControl {
  /** Gives what lets the paused ones go on, or nothing when none was paused. */
  pause(): Promise<Resume | undefined>;
  toggle(): Promise<boolean>;
}
export type Resume = () => Promise<boolean>;

/** Runs a program to its end. Whatever goes wrong with it, it only hasn't succeeded. */
export type Run = (command: string, ...args: string[]) => Promise<{ succeeded: boolean; printed: string }>;

export type FindHelper = (name: string) => string | undefined;

const LIMITS_MS: Record<string, number> = { 'dbus-send': 2000, powershell: 5000 };
const USUAL_LIMIT_MS = 3000;

export const runIn =
  (env: NodeJS.ProcessEnv): Run =>
  (command, ...args) =>
    new Promise((resolve) => {
      const timeout = LIMITS_MS[command] ?? USUAL_LIMIT_MS;
      const options = { env, timeout, killSignal: 'SIGKILL', windowsHide: true } as const;
      execFile(command, args, options, (error, output) => {
        if (error) debugLogger.debug('Media command failed', { command, error: error.message }, 'media');
        resolve({ succeeded: !error, printed: output.trim() });
      });
    });
