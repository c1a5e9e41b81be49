import { useSyncExternalStore } from 'react';

function followSkin(onChange: () => void): () => void {
  const observer = new MutationObserver(onChange);
  observer.observe(document.body, { attributeFilter: ['class'] });
  return () => observer.disconnect();
}

/** The body's class decides, as it does for the style sheets. */
export function useSkin(): { isApple: boolean } {
  return { isApple: useSyncExternalStore(followSkin, () => document.body.classList.contains('apple')) };
}
