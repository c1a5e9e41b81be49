import { useEffect } from 'react';
import { PAGE_REST } from '../common/pageRest.ts';

/** For views with something under way, such as a text that isn't saved: a hidden window would soon give up its page. */
export function useKeptPage(): void {
  useEffect(() => {
    const keep = (event: Event) => event.preventDefault();
    addEventListener(PAGE_REST, keep);
    return () => removeEventListener(PAGE_REST, keep);
  }, []);
}
