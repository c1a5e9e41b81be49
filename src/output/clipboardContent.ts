import { setTimeout as pause } from 'node:timers/promises';
import type { ClipboardContent as Content, ShellClipboard, ShellPage } from '../shell/contract.ts';
import type { LinuxSessionInfo } from './linuxSession.ts';
import type { PasteTools } from './pasteTools.ts';
import { runTool } from './runTool.ts';

const TOOL_LIMIT_MS = 200;
const WL_COPY_LIMIT_MS = 50;
const READ_LIMIT_MS = 1000;

/** What only another program can answer, and it may hang. */
export const ifItAnswers = <T>(answer: Promise<T>): Promise<T | undefined> =>
  Promise.race([answer.catch(() => undefined), pause(READ_LIMIT_MS, undefined, { ref: false })]);

/**
 * The two places a text can be pasted from on Linux: the clipboard and the primary selection. Under Wayland the
 * desktop's own tools come first, since the shell runs through XWayland and reaches only that side.
 */
export class ClipboardContent {
  readonly #clipboard: ShellClipboard;
  readonly #tools: PasteTools;
  readonly #session: () => LinuxSessionInfo;
  readonly #env: NodeJS.ProcessEnv;

  constructor(
    clipboard: ShellClipboard,
    tools: PasteTools,
    session: () => LinuxSessionInfo,
    env = process.env,
  ) {
    this.#clipboard = clipboard;
    this.#tools = tools;
    this.#session = session;
    this.#env = env;
  }

  readText(): Promise<string> {
    return this.#clipboard.readText();
  }

  /** `page` is the window that asked: its own clipboard is the last resort under Wayland. */
  async writeText(text: string, page?: ShellPage): Promise<void> {
    const session = this.#session();
    if (session.isWayland) {
      const written = session.isKde
        ? await this.#writeByXTool('clipboard', text)
        : await this.#run('wl-copy', ['--', text], WL_COPY_LIMIT_MS);
      if (!written && !session.isKde && page) {
        page.run(`navigator.clipboard.writeText(${JSON.stringify(text)})`).catch(() => {});
      }
    }
    await this.#clipboard.write({ text });
  }

  async readPrimary(): Promise<string | undefined> {
    const readers: [string, string[]][] = [
      ['wl-paste', ['--primary', '--no-newline']],
      ['xclip', ['-selection', 'primary', '-o']],
      ['xsel', ['--primary', '--output']],
    ];
    for (const [command, args] of this.#session().isWayland ? readers : []) {
      if (!this.#tools.commandExists(command)) continue;
      try {
        return await runTool(command, args, { limitMs: TOOL_LIMIT_MS, env: this.#env });
      } catch {
        // An empty selection fails as well; the next way tells.
      }
    }
    return ifItAnswers(this.#clipboard.readText('primary'));
  }

  async writePrimary(text: string): Promise<void> {
    const written =
      this.#session().isWayland &&
      ((await this.#run('wl-copy', ['--primary', '--', text], WL_COPY_LIMIT_MS)) ||
        (await this.#writeByXTool('primary', text)));
    if (!written) await this.#clipboard.write({ text }, 'primary').catch(() => {});
  }

  /** All formats, bounded in time. */
  save(): Promise<Content | undefined> {
    return this.#clipboard.readAll();
  }

  async restore(saved: Content, page?: ShellPage): Promise<void> {
    const { text, formats = {} } = saved;
    if (text !== undefined && Object.keys(formats).length === 0) await this.writeText(text, page);
    else await this.#clipboard.write(saved);
  }

  async #writeByXTool(selection: 'clipboard' | 'primary', text: string): Promise<boolean> {
    return (
      (await this.#run('xclip', ['-selection', selection], TOOL_LIMIT_MS, text)) ||
      (await this.#run('xsel', [`--${selection}`, '--input'], TOOL_LIMIT_MS, text))
    );
  }

  async #run(command: string, args: string[], limitMs: number, input?: string): Promise<boolean> {
    if (!this.#tools.commandExists(command)) return false;
    return runTool(command, args, { limitMs, input: input ?? '', env: this.#env }).then(
      () => true,
      () => false,
    );
  }
}
