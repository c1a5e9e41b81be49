/*
 * Lends properties, handlers, styles and a ref to an element the caller supplies, so that no extra
 * element is needed. The children are checked first; then the child is cloned with the merged
 * properties and with one ref that serves both sides.
 */
import { Children, cloneElement, Fragment, isValidElement, type ReactNode, type Ref } from 'react';

type Props = Record<string, unknown>;

export interface SmoothCornersSlotProps extends Props {
  children?: ReactNode;
  ref?: Ref<HTMLElement>;
}

/** Renders its one child with its own properties merged in. */
export function SmoothCornersSlot({ children, ref, ...own }: SmoothCornersSlotProps) {
  // `toArray` leaves out null, undefined and booleans, so a conditional sibling that isn't there
  // doesn't count.
  const rendered = Children.toArray(children);
  const [child] = rendered;
  if (rendered.length !== 1) {
    const received = rendered.length ? `${rendered.length}` : 'none';
    throw new Error(`Slot: \`asChild\` expects a single child element, received ${received}.`);
  }
  if (!isValidElement<Props & { ref?: Ref<HTMLElement> }>(child)) {
    throw new Error(`Slot: \`asChild\` expects its child to be an element, received a ${typeof child}.`);
  }
  if (child.type === Fragment) {
    throw new Error('Slot: `asChild` can give a fragment no properties; unwrap it to a real element.');
  }
  return cloneElement(child, { ...mergeSlotProps(own, child.props), ref: joinRefs(child.props.ref, ref) });
}

/**
 * Where both set a property the child's wins, save for event handlers, class names and styles,
 * which are combined.
 */
export function mergeSlotProps(slot: Props, child: Props): Props {
  const merged: Props = { ...slot, ...child };
  for (const name of Object.keys(child)) {
    const [outer, inner] = [slot[name], child[name]];
    const areHandlers = typeof outer === 'function' && typeof inner === 'function';
    // Functions under other names, such as a render callback, aren't chained: their results would
    // be lost.
    if (areHandlers && /^on[A-Z]/.test(name)) merged[name] = inTurn(inner, outer);
  }
  if (slot.className && child.className) merged.className = `${slot.className} ${child.className}`;
  if (slot.style || child.style) merged.style = Object.assign({}, slot.style, child.style);
  return merged;
}

/** The child's own handler may stop the other by preventing the event's default. */
const inTurn =
  (inner: CallableFunction, outer: CallableFunction) =>
  (...args: unknown[]) => {
    inner(...args);
    const [event] = args as [{ defaultPrevented?: boolean }?];
    if (!event?.defaultPrevented) outer(...args);
  };

function joinRefs<T>(...refs: (Ref<T> | undefined)[]) {
  // This is a new function at each render, so React calls the old one with null and the new one
  // with the node.
  return (value: T | null) => {
    for (const ref of refs) {
      if (typeof ref === 'function') ref(value);
      else if (ref) ref.current = value;
    }
  };
}
