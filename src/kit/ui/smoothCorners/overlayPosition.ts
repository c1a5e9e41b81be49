/*
 * Measures boxes in layout pixels and places overlays by them. An overlay goes to the anchor's
 * origin when element and anchor are one, to the element's own offset when the anchor is its
 * offset parent, and otherwise to a place worked out from screen rectangles. Style holds count
 * their users per element and put the earlier inline value back with the last release.
 */
import { setAttributes } from './svg.ts';

const pixels = (length: string) => Number.parseFloat(length) || 0;

/** Its size in the layout, whatever transforms it. */
export function measureBorderBox(element: HTMLElement): { width: number; height: number } {
  const style = getComputedStyle(element);
  // An inline element, for one, has no computed width in pixels; the offset sizes step in there,
  // though they are whole numbers.
  if (!style.width.endsWith('px') || !style.height.endsWith('px')) {
    return { width: element.offsetWidth, height: element.offsetHeight };
  }
  const [width, height] = [pixels(style.width), pixels(style.height)];
  if (style.boxSizing === 'border-box') return { width, height };
  const edges = (...lengths: string[]) => lengths.reduce((sum, length) => sum + pixels(length), 0);
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = style;
  const { paddingTop, paddingBottom, borderTopWidth, borderBottomWidth } = style;
  return {
    width: width + edges(paddingLeft, paddingRight, borderLeftWidth, borderRightWidth),
    height: height + edges(paddingTop, paddingBottom, borderTopWidth, borderBottomWidth),
  };
}

export interface Offset {
  x: number;
  y: number;
}

/** Where an element lies in the padding box of an anchor that is not its offset parent. */
export function measureOffsetInAnchor(anchor: HTMLElement, element: HTMLElement): Offset {
  const [outer, inner] = [anchor.getBoundingClientRect(), element.getBoundingClientRect()];
  const { width, height } = measureBorderBox(anchor);
  const style = getComputedStyle(anchor);
  // Screen rectangles include transforms, layout sizes do not. An anchor 200 wide that is shown
  // 100 wide gives 0.5, so 30 pixels on the screen become 60 in the layout. A size of zero falls
  // back to 1.
  const scaleX = (width && outer.width / width) || 1;
  const scaleY = (height && outer.height / height) || 1;
  return {
    x: (inner.left - outer.left) / scaleX - pixels(style.borderLeftWidth) + anchor.scrollLeft,
    y: (inner.top - outer.top) / scaleY - pixels(style.borderTopWidth) + anchor.scrollTop,
  };
}

/** Puts an overlay of the anchor exactly over the element. */
export function createOverlayPositioner(anchor: HTMLElement, element: HTMLElement) {
  let isOffsetParent: boolean | undefined;
  return (svg: SVGSVGElement, width: number, height: number, offset?: Offset) => {
    setAttributes(svg, { width, height });
    const place = ({ x, y }: Offset) => Object.assign(svg.style, { left: `${x}px`, top: `${y}px` });
    if (element === anchor) return place({ x: 0, y: 0 });
    isOffsetParent ??= element.offsetParent === anchor;
    if (isOffsetParent) return place(offset ?? { x: element.offsetLeft, y: element.offsetTop });
    place(measureOffsetInAnchor(anchor, element));
  };
}

/** Gives elements an inline style as long as somebody needs it there; then each gets back what it had. */
export function createStyleHold(
  property: 'position' | 'isolation',
  value: string,
  isNeeded: (element: HTMLElement) => boolean = () => true,
) {
  const holds = new WeakMap<HTMLElement, { count: number; before: string }>();
  return (element: HTMLElement): (() => void) => {
    // An element that is already held is counted without being tested again: its style now has the
    // held value, so the test could fail and the first release would take the style from the
    // second user.
    if (!holds.has(element) && !isNeeded(element)) return () => {};
    const hold = holds.get(element) ?? { count: 0, before: element.style[property] };
    holds.set(element, hold);
    hold.count++;
    element.style[property] = value;
    return () => {
      if (--hold.count > 0) return;
      holds.delete(element);
      element.style[property] = hold.before;
    };
  };
}
