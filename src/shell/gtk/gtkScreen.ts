/*
 * Answers questions about the pointer and the displays from the host's latest reports, so callers
 * need not wait for the host.
 */
import type { Display, Point, ShellScreen } from '../contract.ts';
import { displayNearest } from '../displayNearest.ts';
import type { HostConnection } from './hostConnection.ts';

export class GtkScreen implements ShellScreen {
  #pointer: Point = { x: 0, y: 0 };
  #displays: (Display & { isPrimary: boolean })[] = [];

  constructor(host: HostConnection) {
    host.on('screen.pointer', ({ x, y }) => {
      this.#pointer = { x, y };
    });
    host.on('screen.displays', ({ displays }) => {
      this.#displays = displays;
    });
  }

  pointer(): Point {
    return { ...this.#pointer };
  }
  displays(): Display[] {
    return this.#displays.map(({ isPrimary: _, ...display }) => display);
  }
  primaryDisplay(): Display {
    // Without a display marked primary `findIndex` gives -1, and the first one is taken.
    // `displays` keeps the order, so the index fits its copies too.
    const place = this.#displays.findIndex((display) => display.isPrimary);
    return this.displays()[Math.max(place, 0)] as Display;
  }
  displayNearest(point: Point): Display {
    return displayNearest(this.displays(), point);
  }
}
