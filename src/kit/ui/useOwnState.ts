import { useState } from 'react';

/** The state of a component whose owner may keep it, by giving `value`; then a change only tells the owner. */
export function useOwnState<T>(value: T | undefined, initial: T, onChange?: (next: T) => void) {
  const [own, setOwn] = useState(initial);
  const change = (next: T) => {
    if (value === undefined) setOwn(next);
    onChange?.(next);
  };
  return [value ?? own, change] as const;
}
