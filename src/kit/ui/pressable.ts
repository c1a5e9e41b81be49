import type { KeyboardEvent, MouseEvent } from 'react';

/** Makes a button of an element that is none, for the mouse, the keyboard and a screen reader. */
export const pressable = (press: () => void) => ({
  role: 'button',
  tabIndex: 0,
  onClick(event: MouseEvent) {
    event.stopPropagation(); // what it stands in may be pressable too
    press();
  },
  onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    event.stopPropagation();
    if (!event.repeat) press();
  },
});
