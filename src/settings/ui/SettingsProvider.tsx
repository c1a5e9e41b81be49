import { createContext, type ReactNode, useContext, useEffect } from 'react';
import { logger } from '../../base/ui/logger.ts';
import { type SettingsState, useSettingsStore } from './settingsStore.ts';
import { initializeSettings } from './startupSync.ts';

const SettingsContext = createContext<SettingsState | null>(null);

/** Gives the views the preferences, and starts keeping them in step with the main process. */
export function SettingsProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    initializeSettings().catch((error) =>
      logger.warn('Failed to initialize settings store', { error }, 'settings'),
    );
  }, []);
  return <SettingsContext value={useSettingsStore()}>{children}</SettingsContext>;
}

/** The preferences and their setters; a view that uses it is drawn again after every change. */
export function useSettings(): SettingsState {
  const settings = useContext(SettingsContext);
  if (!settings) throw new Error('useSettings must be used within a SettingsProvider');
  return settings;
}
