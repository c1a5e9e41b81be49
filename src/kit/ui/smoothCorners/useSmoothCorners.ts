/*
 * Ties a `SmoothElement` to a component's life: one layout effect creates and detaches it, a
 * second feeds it, and a ref links them.
 */
import { type RefObject, useLayoutEffect, useRef } from 'react';
import type { SmoothCornersConfig } from './corners.ts';
import { type SmoothCornersOptions, SmoothElement } from './smoothElement.ts';

/** Clips an element to smooth corners, and follows its size. */
export function useSmoothCorners(
  ref: RefObject<HTMLElement | null>,
  corners: SmoothCornersConfig,
  options: SmoothCornersOptions = {},
): void {
  const smooth = useRef<SmoothElement>(undefined);
  useLayoutEffect(() => {
    if (!ref.current) return;
    const element = new SmoothElement(ref.current);
    smooth.current = element;
    return () => {
      element.detach();
      smooth.current = undefined;
    };
  }, [ref]);
  // Without a dependency list it runs after every render. It has to stay second to find the
  // instance just made.
  useLayoutEffect(() => smooth.current?.update(corners, options));
}
