import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { debugLogger } from '../base/debugLogger.ts';
import { runTool } from '../base/runTool.ts';
import type { ClipboardContent, Selection, ShellClipboard } from '../shell/contract.ts';
import type { PasteTools } from './pasteTools.ts';

const LIMIT_MS = 1000;
const TEXT = 'text/plain;charset=utf-8';
/** Files have a text, too, but it can't be pasted into a folder. */
const BEST_TYPES = ['x-special/gnome-copied-files', 'text/uri-list', TEXT, 'text/plain', 'image/png'];

/**
 * The clipboard, and what is marked. Under Wayland the shell is an X11 program: while a native window has the focus,
 * most desktops let it neither read nor write what that window pastes. Then the desktop's own tools do, one format at
 * a time.
 */
export class LinuxClipboard {
  readonly #shell: ShellClipboard;
  readonly #tools: PasteTools;
  readonly #env: NodeJS.ProcessEnv;

  constructor(shell: ShellClipboard, tools: PasteTools, env: NodeJS.ProcessEnv) {
    this.#shell = shell;
    this.#tools = tools;
    this.#env = env;
  }

  async readAll(isNative: boolean): Promise<ClipboardContent | undefined> {
    const content = await this.#shell.readAll();
    return isNative && !bestOf(content) ? this.#readByTool() : content;
  }

  async readPrimary(isNative: boolean): Promise<string> {
    if (!isNative) return this.#shell.readText('primary');
    return (await this.#readByTool('--primary'))?.text ?? '';
  }

  async write(content: ClipboardContent, isNative: boolean, selection?: Selection): Promise<void> {
    if (isNative) await this.#writeByTool(content, selection === 'primary' ? ['--primary'] : []);
    await this.#shell.write(content, selection);
  }

  async #readByTool(...args: string[]): Promise<ClipboardContent | undefined> {
    if (!this.#tools.commandExists('wl-paste')) return undefined;
    const options = { encoding: 'buffer', env: this.#env, timeout: LIMIT_MS, maxBuffer: 1e9 } as const;
    const paste = async (...more: string[]) =>
      (await promisify(execFile)('wl-paste', [...args, ...more], options)).stdout;
    try {
      const types = `${await paste('--list-types')}`.trim().split('\n');
      const type = BEST_TYPES.find((name) => types.includes(name)) ?? (types[0] as string);
      const bytes = await paste('--no-newline', '--type', type);
      return type.startsWith('text/plain') ? { text: `${bytes}` } : { formats: { [type]: bytes } };
    } catch {
      return {}; // it fails when there is nothing
    }
  }

  /** The content goes by standard input: other users of the machine can read what stands on a command line. */
  async #writeByTool(content: ClipboardContent, args: string[]): Promise<void> {
    if (!this.#tools.commandExists('wl-copy')) return;
    const [type, input] = bestOf(content) ?? [];
    const what = type ? ['--type', type] : ['--clear'];
    await runTool('wl-copy', [...args, ...what], {
      limitMs: LIMIT_MS,
      input: input ?? '',
      env: this.#env,
    }).catch((error) => debugLogger.warn('wl-copy failed', { error: error.message }, 'clipboard'));
  }
}

/** What the tools can offer of a content, which is one of its formats. */
function bestOf({
  text,
  formats = {},
}: ClipboardContent = {}): [type: string, string | Uint8Array] | undefined {
  const all: Record<string, string | Uint8Array> =
    text === undefined ? formats : { ...formats, [TEXT]: text };
  const type = BEST_TYPES.find((name) => name in all) ?? Object.keys(all)[0];
  return type === undefined ? undefined : [type, all[type] as string | Uint8Array];
}
