/*
 * Wraps sonner's Toaster with the application's icons, colours and theme. The colours are CSS
 * variables, so they follow the page's theme without being set again here.
 */
import { CircleCheck, Info, LoaderCircle, OctagonX, TriangleAlert } from 'lucide-react';
import type { CSSProperties } from 'react';
import { Toaster, type ToasterProps } from 'sonner';
import { FORCE_LIGHT, useTheme } from './useTheme.ts';

const size = 16;

const icons = {
  success: <CircleCheck size={size} />,
  info: <Info size={size} />,
  warning: <TriangleAlert size={size} />,
  error: <OctagonX size={size} />,
  loading: <LoaderCircle size={size} className="turning" />,
};

/**
 * The cast is needed because CSSProperties knows no custom properties such as --normal-bg.
 */
const look = {
  '--normal-bg': 'var(--popover)',
  '--normal-text': 'var(--popover-foreground)',
  '--normal-border': 'var(--border)',
  '--border-radius': 'var(--radius)',
  fontFamily: 'inherit',
} as CSSProperties;

/** Where the control panel's short notices appear; the other windows have none. */
export function AppToaster(options: ToasterProps) {
  const { theme } = useTheme();
  const chosen = theme === 'auto' ? 'system' : theme;
  // The options are spread last, so a caller can override each of the settings above them.
  return (
    <Toaster
      theme={FORCE_LIGHT ? 'light' : chosen}
      className="toaster group"
      containerAriaLabel="Уведомления"
      position="bottom-right"
      closeButton
      richColors
      icons={icons}
      style={look}
      {...options}
    />
  );
}
