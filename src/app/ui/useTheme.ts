import { useEffect } from 'react';
import { getCachedPlatform } from '../../base/ui/platform.ts';
import { useSettings } from '../../settings/ui/SettingsProvider.tsx';

/** Windows of this application stay light on Windows. */
export const FORCE_LIGHT = getCachedPlatform() === 'win32';
const systemPrefersDark = matchMedia('(prefers-color-scheme: dark)');

type Theme = 'light' | 'dark' | 'auto';

export function applyTheme(theme: Theme): void {
  const isDark = !FORCE_LIGHT && (theme === 'auto' ? systemPrefersDark.matches : theme === 'dark');
  document.documentElement.classList.toggle('dark', isDark);
  document.body.classList.toggle('dark', isDark);
}

/** Draws the page light or dark, as the user chose or, with `auto`, as the desktop is at any time. */
export function useTheme() {
  const { theme, setTheme } = useSettings();
  useEffect(() => {
    const apply = () => applyTheme(theme);
    apply();
    if (theme !== 'auto' || FORCE_LIGHT) return;
    systemPrefersDark.addEventListener('change', apply);
    return () => systemPrefersDark.removeEventListener('change', apply);
  }, [theme]);
  return { theme, setTheme };
}
