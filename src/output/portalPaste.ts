import { mkdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { replaceFile } from '../base/files.ts';
import { runTool } from '../base/runTool.ts';

const MAX_PORTAL_RETRIES = 3;
/** Its user may have to answer a question first. */
const PORTAL_LIMIT_MS = 15_000;
const REFUSED = 3;

/** Presses the paste key by way of the desktop's portal, which asks its user whether we may. */
export class PortalPaste {
  readonly #env: NodeJS.ProcessEnv;
  /** It lets its owner type into every window, without a question. */
  readonly #tokenFile: string;
  #isRefused = false;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
    const cache = env.XDG_CACHE_HOME || join(env.HOME || homedir(), '.cache');
    this.#tokenFile = join(cache, 'halvora', 'portal-paste-token');
  }

  /** Answers whether the key was pressed. Who has closed the question is asked again, who has refused never. */
  async paste(helper: string, keystroke: string[]): Promise<boolean> {
    for (let run = 1; run <= MAX_PORTAL_RETRIES && !this.#isRefused; run++) {
      const result = await this.#run(helper, keystroke);
      if (result !== 'dismissed') return result === 'pasted';
    }
    return false;
  }

  async #run(helper: string, keystroke: string[]): Promise<'pasted' | 'dismissed' | 'failed'> {
    const token = (await readFile(this.#tokenFile, 'utf8').catch(() => '')).trim();
    const args = ['--portal', ...keystroke, ...(token ? ['--restore-token', token] : [])];
    const options = { limitMs: PORTAL_LIMIT_MS, what: 'linux-fast-paste --portal', env: this.#env };
    try {
      const newToken = (await runTool(helper, args, options)).trim();
      if (newToken) this.#keep(newToken);
      return newToken || token ? 'pasted' : 'dismissed';
    } catch (error) {
      this.#isRefused = (error as { exitCode?: number }).exitCode === REFUSED;
      debugLogger.debug('Portal paste failed', { error: (error as Error).message }, 'clipboard');
      return 'failed';
    }
  }

  #keep(token: string): void {
    try {
      mkdirSync(dirname(this.#tokenFile), { recursive: true, mode: 0o700 });
      replaceFile(this.#tokenFile, token, 0o600);
    } catch (error) {
      debugLogger.warn('The permission to paste could not be kept', { error }, 'clipboard');
    }
  }
}
