import type { Point, ShellScreen, ShellWindow } from '../shell/contract.ts';
import type { DragResult } from './common/windowChannels.ts';
import { oncePageEnds } from './oncePageEnds.ts';
import { moveInto } from './windowPositions.ts';

const FOLLOW_EVERY_MS = 16;

/** Lets a frameless window follow the pointer until its page says stop. */
export class DragManager {
  readonly #screen: ShellScreen;
  #letGo?: () => void;

  constructor(screen: ShellScreen) {
    this.#screen = screen;
  }

  startWindowDrag(window: ShellWindow): DragResult {
    if (window.isDestroyed()) return { success: false, message: 'Window not available' };
    this.stopWindowDrag();
    // Moved now, it would keep the screen's size for good.
    if (window.isMaximized() || window.isFullScreen()) {
      return { success: false, message: 'Window fills the screen' };
    }
    const pointer = this.#screen.pointer();
    const { x, y } = window.getBounds();
    const offset = { x: pointer.x - x, y: pointer.y - y };
    const following = setInterval(() => this.#follow(window, offset), FOLLOW_EVERY_MS);
    const stopWatching = oncePageEnds(window, () => this.stopWindowDrag());
    this.#letGo = () => {
      clearInterval(following);
      stopWatching();
    };
    return { success: true };
  }

  stopWindowDrag(): DragResult {
    this.#letGo?.();
    this.#letGo = undefined;
    return { success: true };
  }

  isDragActive(): boolean {
    return this.#letGo !== undefined;
  }

  /** The window stays out of docks and panels, also on the next display. */
  #follow(window: ShellWindow, offset: Point): void {
    const pointer = this.#screen.pointer();
    const current = window.getBounds();
    const wanted = { ...current, x: pointer.x - offset.x, y: pointer.y - offset.y };
    const { x, y } = moveInto(this.#screen.displayNearest(pointer).workArea, wanted);
    if (x !== current.x || y !== current.y) window.setBounds({ x, y });
  }
}
