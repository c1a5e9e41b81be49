/*
 * Mirrors a React value in `localStorage`: read once on mount, or seeded with `initial`, then
 * written by `set` before it is shown, so a failed write leaves the view as it was.
 */
import { useCallback, useRef, useState } from 'react';

interface StorageOptions<T> {
  serialize?: (value: T) => string;
  deserialize?: (text: string) => T;
}

/** A view's value that outlasts it. Other views see a change when they are mounted next. */
export function useLocalStorage<T>(
  key: string,
  initial: T,
  { serialize = JSON.stringify, deserialize = JSON.parse }: StorageOptions<T> = {},
) {
  const [value, setValue] = useState(() => {
    try {
      const stored = localStorage.getItem(key);
      if (stored !== null) return deserialize(stored);
      localStorage.setItem(key, serialize(initial));
    } catch {} // a view must come up without it
    return initial;
  });
  // Lets `set` build on the newest value between renders: two calls adding 1 to 0 give 2.
  const latest = useRef(value);

  const show = useCallback((next: T) => {
    latest.current = next;
    // Wrapped, because React would call a value that is itself a function.
    setValue(() => next);
  }, []);
  const set = useCallback(
    (change: T | ((previous: T) => T)) => {
      try {
        const next = change instanceof Function ? change(latest.current) : change;
        localStorage.setItem(key, serialize(next));
        show(next);
      } catch (error) {
        console.error(`Failed to store ${key}:`, error);
      }
    },
    [key, serialize, show],
  );
  const remove = useCallback(() => {
    try {
      localStorage.removeItem(key);
      show(initial);
    } catch (error) {
      console.error(`Failed to remove ${key}:`, error);
    }
  }, [key, initial, show]);
  return [value, set, remove] as const;
}
