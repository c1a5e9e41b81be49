import { execFile } from 'node:child_process';
import { accessSync, constants, existsSync } from 'node:fs';
import { debugLogger } from '../base/debugLogger.ts';
import { findOnPath, resolveBinaryPath } from '../base/processUtils.ts';
import { askTool } from '../base/runTool.ts';

const CACHE_TTL_MS = 30_000;
/** The text is where it belongs by then, and only the clipboard waits. */
const LOOK_LIMIT_MS = 3000;

/** Which ways of pasting this machine has. Answers that can change while we run are asked again after 30 s. */
export class PasteTools {
  readonly #env: NodeJS.ProcessEnv;
  readonly #findHelper: (name: string) => string | undefined;
  readonly #known = new Map<string, { answer: boolean; expiresAt: number }>();
  #legacyYdotool: Promise<boolean> | undefined;
  #fastPaste: string | null | undefined;

  constructor(env: NodeJS.ProcessEnv = process.env, findHelper = resolveBinaryPath) {
    this.#env = env;
    this.#findHelper = findHelper;
  }

  commandExists(command: string): boolean {
    return this.#remember(command, () => findOnPath(command, this.#env) !== undefined);
  }

  canAccessUinput(): boolean {
    return this.#remember('/dev/uinput', () => isAccessible('/dev/uinput', constants.W_OK));
  }

  /** Our own paste helper; a missing one stays missing until the next start. */
  resolveLinuxFastPasteBinary(): string | null {
    this.#fastPaste ??= this.#findHelper('linux-fast-paste') ?? null;
    return this.#fastPaste;
  }

  /** Whether a text has the focus that nobody can change. Few programs tell. */
  async isFocusReadOnly(): Promise<boolean> {
    const helper = this.#findHelper('linux-text-monitor');
    if (!helper) return false;
    return (await askTool(helper, ['--look'], { limitMs: LOOK_LIMIT_MS, env: this.#env })) === 'READ_ONLY';
  }

  async isYdotoolDaemonRunning(): Promise<boolean> {
    const sockets = [
      this.#env.YDOTOOL_SOCKET,
      `/run/user/${process.getuid?.()}/.ydotool_socket`,
      '/tmp/.ydotool_socket',
    ];
    if (sockets.some((path) => path && existsSync(path))) return true;
    return Boolean(await askTool('pidof', ['ydotoold'], { limitMs: 1000, env: this.#env }));
  }

  /** The 0.1 series takes key names, later ones take key codes; only those have a sub-command "bakers". */
  isYdotoolLegacy(): Promise<boolean> {
    this.#legacyYdotool ??= new Promise((resolve) => {
      const limits = { timeout: 2000, killSignal: 'SIGKILL', env: this.#env } as const;
      execFile('ydotool', ['help'], limits, (_error, ...help) => {
        const legacy = !help.join('').includes('bakers');
        debugLogger.debug('ydotool version', { legacy }, 'clipboard');
        resolve(legacy);
      });
    });
    return this.#legacyYdotool;
  }

  #remember(name: string, ask: () => boolean): boolean {
    const known = this.#known.get(name);
    if (known && known.expiresAt > Date.now()) return known.answer;
    const answer = ask();
    this.#known.set(name, { answer, expiresAt: Date.now() + CACHE_TTL_MS });
    return answer;
  }
}

function isAccessible(path: string, mode: number): boolean {
  try {
    accessSync(path, mode);
    return true;
  } catch {
    return false;
  }
}
