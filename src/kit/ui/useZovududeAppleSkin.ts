import { useLayoutEffect } from 'react';

let activeScopes = 0;
let hadAppleBeforeZovudude = false;
let hadMaterialBeforeZovudude = false;

/** Draws the kit in its apple skin as long as any view that asks for it is shown. */
export function useZovududeAppleSkin(): void {
  useLayoutEffect(() => {
    const { classList } = document.body;
    if (activeScopes === 0) {
      hadAppleBeforeZovudude = classList.contains('apple');
      hadMaterialBeforeZovudude = classList.contains('material');
      classList.remove('material');
      classList.add('apple');
    }
    activeScopes++;
    return () => {
      activeScopes--;
      if (activeScopes > 0) return;
      if (!hadAppleBeforeZovudude) classList.remove('apple');
      if (hadMaterialBeforeZovudude) classList.add('material');
    };
  }, []);
}
