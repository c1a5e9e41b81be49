import { debugLogger } from '../base/debugLogger.ts';
import type { Point, ShellScreen, ShellWindow } from '../shell/contract.ts';
import type { DragResult } from './common/windowChannels.ts';
import { moveInto } from './windowPositions.ts';

const FOLLOW_EVERY_MS = 16;

/** Lets a frameless window follow the pointer until its page says stop. */
export class DragManager {
  readonly #screen: ShellScreen;
  readonly #target: () => ShellWindow | null;
  #following?: NodeJS.Timeout;

  constructor(screen: ShellScreen, target: () => ShellWindow | null) {
    this.#screen = screen;
    this.#target = target;
  }

  startWindowDrag(): DragResult {
    const window = this.#target();
    if (!window) return { success: false, message: 'Window not available' };
    this.stopWindowDrag();
    const pointer = this.#screen.pointer();
    const { x, y } = window.getBounds();
    const offset = { x: pointer.x - x, y: pointer.y - y };
    this.#following = setInterval(() => this.#follow(window, offset), FOLLOW_EVERY_MS);
    return { success: true };
  }

  stopWindowDrag(): DragResult {
    clearInterval(this.#following);
    this.#following = undefined;
    return { success: true };
  }

  isDragActive(): boolean {
    return this.#following !== undefined;
  }

  #follow(window: ShellWindow, offset: Point): void {
    try {
      if (window.isDestroyed()) {
        this.stopWindowDrag();
        return;
      }
      const pointer = this.#screen.pointer();
      const wanted = { ...window.getBounds(), x: pointer.x - offset.x, y: pointer.y - offset.y };
      const { x, y } = moveInto(this.#screen.displayNearest(pointer).workArea, wanted);
      window.setBounds({ x, y });
    } catch (error) {
      debugLogger.error('Error updating window position', { error }, 'window');
      this.stopWindowDrag();
    }
  }
}
