import { resolveBinaryPath } from '../base/processUtils.ts';
import type { Shell } from '../shell/contract.ts';
import type { PasteOutcome } from './common/outputChannels.ts';
import { LinuxClipboard } from './linuxClipboard.ts';
import { LinuxPaster } from './linuxPaster.ts';
import { getLinuxSessionInfo } from './linuxSession.ts';
import { AccessibilityPermission } from './mac/accessibilityPermission.ts';
import { MacPaster } from './mac/macPaster.ts';
import type { PasteCall, Paster } from './paster.ts';
import { PasteTools } from './pasteTools.ts';
import { NativeClipboard } from './wayland/nativeClipboard.ts';
import { WindowsPaster } from './windows/windowsPaster.ts';

interface World {
  env?: NodeJS.ProcessEnv;
  tools?: PasteTools;
  /** Whether the focused window, too, sees the dictation key being pressed. */
  isHotkeySeen?: () => boolean;
  findHelper?: typeof resolveBinaryPath;
  /** How long PowerShell may take to press the keys. */
  powerShellLimitMs?: number;
}

/** Puts text into the application that has the focus, by way of the clipboard. */
export class ClipboardManager {
  readonly permission: AccessibilityPermission;
  readonly #env: NodeJS.ProcessEnv;
  readonly #clipboard: LinuxClipboard;
  readonly #shell: Pick<Shell, 'clipboard'>;
  readonly #paster: Paster;
  /** Settles when the last paste is done and the clipboard holds again what it held before. */
  #pasteQueue: Promise<unknown> = Promise.resolve();

  constructor(
    shell: Pick<Shell, 'clipboard' | 'notify' | 'power' | 'mac' | 'win32'>,
    {
      env = process.env,
      tools = new PasteTools(env),
      isHotkeySeen = () => false,
      findHelper = resolveBinaryPath,
      powerShellLimitMs,
    }: World = {},
  ) {
    this.#env = env;
    this.#shell = shell;
    const native = new NativeClipboard(findHelper('linux-wayland-clipboard'), env);
    this.#clipboard = new LinuxClipboard(shell.clipboard, native);
    this.permission = new AccessibilityPermission(shell.mac, env);
    if (shell.mac) this.#paster = new MacPaster(shell, this.permission, { env, findHelper });
    else if (shell.win32)
      this.#paster = new WindowsPaster(shell.clipboard, { env, findHelper, powerShellLimitMs });
    else this.#paster = new LinuxPaster(shell, { env, tools, clipboard: this.#clipboard, isHotkeySeen });
  }

  /** So that the first paste needn't wait for it. */
  preWarm(): void {
    this.#paster.preWarm?.();
  }

  /** Where somebody has to allow it, asks them, and answers whether they do. */
  async askPermission(): Promise<boolean> {
    return this.#paster.askPermission?.() ?? this.permission.prompt();
  }

  /** To be called when somebody begins to speak: there is time to read all that the clipboard holds. */
  prepare(): void {
    this.#shell.clipboard.readAll().catch(() => {});
  }

  readClipboard(): Promise<string> {
    return this.#shell.clipboard.readText();
  }

  async writeClipboard(text: string): Promise<{ success: true }> {
    await this.#clipboard.write({ text }, getLinuxSessionInfo(this.#env).isWayland);
    return { success: true };
  }

  /** Before the application ends: its user's clipboard stays as it was. */
  async leave(): Promise<void> {
    this.#paster.stopAsking?.();
    await this.#pasteQueue;
    await this.#shell.clipboard.outlive();
  }

  /**
   * Pastes one text after the other. The caller is answered once the keystroke is sent; the next paste also waits
   * until the clipboard is put back, or it would save this text as the user's.
   */
  pasteText(text: string, options: PasteCall = {}): Promise<PasteOutcome> {
    const paste = this.#pasteQueue.then(() => this.#paster.paste(text, options));
    this.#pasteQueue = paste.then(
      ({ isOver }) => isOver,
      () => {},
    );
    return paste.then(({ outcome }) => outcome);
  }
}
