import type { ClipboardContent, Selection, ShellClipboard } from '../shell/contract.ts';
import { type NativeClipboard, NOT_TO_BE_REMEMBERED } from './wayland/nativeClipboard.ts';

/** KDE marks so what it offers in place of a program that has ended, and lets nobody put it back over another content. */
const ONLY_WHERE_NOTHING_IS = 'application/x-kde-onlyReplaceEmpty';

/**
 * The clipboard, and what is marked. Under Wayland the shell is an X11 program. GNOME shares both with it at any time;
 * other desktops do so only while an X11 window has the focus, and have others of their own for native windows.
 */
export class LinuxClipboard {
  readonly #shell: ShellClipboard;
  readonly #native: NativeClipboard;

  constructor(shell: ShellClipboard, native: NativeClipboard) {
    this.#shell = shell;
    this.#native = native;
  }

  async readAll(isNative: boolean): Promise<ClipboardContent | undefined> {
    const content = (isNative && (await this.#native.readAll())) || (await this.#shell.readAll());
    if (!content?.formats) return content;
    const { [ONLY_WHERE_NOTHING_IS]: _, ...formats } = content.formats;
    return { ...content, formats };
  }

  async readPrimary(isNative: boolean): Promise<string> {
    const native = isNative ? await this.#native.readAll('primary') : undefined;
    return native ? (native.text ?? '') : this.#shell.readText('primary');
  }

  async write(content: ClipboardContent, isNative: boolean, selection?: Selection): Promise<void> {
    if (isNative && (await this.#native.write(content, selection))) return;
    await this.#shell.write(content, selection);
  }

  /**
   * How often a window's program has read what was written last. Undefined when nobody can tell. Among native windows
   * it may have been any other, too.
   */
  async timesRead(windowId: string | undefined, isNative: boolean): Promise<number | undefined> {
    if (!isNative) return windowId ? this.#shell.timesRead(Number(windowId)) : undefined;
    return this.timesReadByAnybody(isNative);
  }

  /** Whether it was read, and not for a field, as far as anybody can tell. */
  async isReadInVain(windowId: string | undefined, isNative: boolean): Promise<boolean> {
    if (isNative) return this.#native.isReadByHistoryAlone;
    return windowId !== undefined && this.#shell.isReadInVain(Number(windowId));
  }

  async timesReadByAnybody(isNative: boolean): Promise<number | undefined> {
    if (!isNative) return this.#shell.timesRead();
    if (!this.#native.isHidden) return this.#native.timesRead;
    const read = await this.#shell.timesRead();
    return read && read - 1; // GNOME itself reads each text once, to keep it when its program ends
  }

  /** For a text that is taken back as soon as it is pasted. */
  writeInPassing(text: string, isNative: boolean): Promise<void> {
    return this.write({ text, formats: { [NOT_TO_BE_REMEMBERED]: Buffer.from('secret') } }, isNative);
  }
}
