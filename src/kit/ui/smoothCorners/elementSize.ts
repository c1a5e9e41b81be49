/*
 * One shared ResizeObserver and one animation frame serve all listeners. A resize or a direct
 * request puts an element into the waiting set; the next frame measures the whole set and then
 * tells the listeners. When the last listener leaves, the frame is cancelled and the observer
 * dropped, so the next one starts afresh.
 */
import { measureBorderBox, type Offset } from './overlayPosition.ts';

export interface Measurement extends Offset {
  width: number;
  height: number;
}

type SizeListener = (measurement: Measurement) => void;

const listeners = new Map<HTMLElement, Set<SizeListener>>();
const waiting = new Set<HTMLElement>();
let observer: ResizeObserver | undefined;
let frame: number | undefined;

/** Tells an element's size now and after every change, until the returned function is called. */
export function observeElementSize(element: HTMLElement, listener: SizeListener): () => void {
  if (typeof ResizeObserver === 'undefined') return () => {};
  observer ??= new ResizeObserver((entries) => {
    for (const { target } of entries) requestElementMeasure(target as HTMLElement);
  });
  const own = listeners.get(element) ?? new Set();
  if (own.size === 0) observer.observe(element);
  listeners.set(element, own.add(listener));
  requestElementMeasure(element);
  return () => {
    // A second call finds the listener already gone from the set and stops here.
    if (!own.delete(listener) || own.size > 0) return;
    listeners.delete(element);
    observer?.unobserve(element);
    if (listeners.size > 0) return;
    if (frame !== undefined) cancelAnimationFrame(frame);
    frame = undefined;
    waiting.clear();
    observer?.disconnect();
    observer = undefined;
  };
}

export function requestElementMeasure(element: HTMLElement): void {
  if (!listeners.has(element)) return;
  waiting.add(element);
  frame ??= requestAnimationFrame(measureAll);
}

/** Reads everything before anyone writes: otherwise the page would be laid out anew for each element. */
function measureAll(): void {
  // Cleared first, so that a request made by a listener below gets a new frame.
  frame = undefined;
  // An element may have lost its last listener between the request and the frame.
  const elements = [...waiting].filter((element) => listeners.has(element));
  waiting.clear();
  const measured = elements.map((element) => {
    const offset = { x: element.offsetLeft, y: element.offsetTop };
    return [element, { ...measureBorderBox(element), ...offset }] as const;
  });
  for (const [element, measurement] of measured) {
    for (const tell of listeners.get(element) ?? []) tell(measurement);
  }
}
