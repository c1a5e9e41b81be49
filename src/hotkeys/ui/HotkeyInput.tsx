/*
 * Draws one button that both shows a hotkey and captures a new one. HotkeyCatcher does the
 * capturing: the button spreads its handlers, and its store says which phase, held modifiers and
 * message to draw. The new hotkey isn't kept here; it goes out through onChange, and the label
 * changes when the owner passes another value. Outside the capturing phase, and so also while
 * arming, the button shows the current value.
 */
import { Fragment, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from 'zustand';
import { getPlatform } from '../../base/ui/platform.ts';
import { HotkeyCatcher, type HotkeyCatcherOptions } from './hotkeyCatcher.ts';
import { formatHotkeyLabel, isGlobeLikeHotkey } from './hotkeys.ts';
import './hotkeyInput.css';

export interface HotkeyInputProps extends HotkeyCatcherOptions {
  autoFocus?: boolean;
  variant?: 'default' | 'hero' | 'zovududeSettings';
}

/** Shows a hotkey, and takes another one from the keyboard as soon as it has the focus. */
export function HotkeyInput({ autoFocus = false, variant = 'default', ...options }: HotkeyInputProps) {
  const { t } = useTranslation();
  const field = useRef<HTMLButtonElement>(null);
  // One catcher serves the component for as long as it is mounted; later options reach it through
  // its options field. The callback looks up the ref when it is called, because the button doesn't
  // exist yet during the first render.
  const [catcher] = useState(() => new HotkeyCatcher(options, getPlatform(), () => field.current?.blur()));
  const { phase, heldModifiers, message, isFnHeld } = useStore(catcher.shown);
  // The rest object is new at each render, and the catcher reads it when an event comes. With no
  // dependency list this runs after every render; otherwise the catcher would go on calling an
  // outdated onChange or validate.
  useLayoutEffect(() => {
    catcher.options = options;
  });
  // What listen returns undoes it, and React runs that as the cleanup.
  useEffect(() => catcher.listen(), [catcher]);
  useEffect(() => {
    if (autoFocus) field.current?.focus();
  }, [autoFocus]);

  const { value, disabled = false } = options;
  const isCapturing = phase === 'capturing';
  return (
    <button
      ref={field}
      type="button"
      className={`hotkey-input hotkey-input-${variant}`}
      aria-label={t('hotkeyInput.ariaLabel')}
      aria-disabled={disabled || undefined}
      tabIndex={disabled ? -1 : 0}
      data-capturing={isCapturing || undefined}
      data-capture-arming={phase === 'arming' || undefined}
      {...catcher.handlers}
    >
      {isCapturing ? (
        <>
          <span className="hotkey-input-indicator">
            {t(variant === 'hero' ? 'hotkeyInput.listening' : 'hotkeyInput.recording')}
          </span>
          <CaptureHint
            heldModifiers={isFnHeld ? [...heldModifiers, 'Fn'] : heldModifiers}
            isFnHeld={isFnHeld}
            isHero={variant === 'hero'}
          />
          {message && (
            <span className="hotkey-input-message" role="alert">
              {message}
            </span>
          )}
        </>
      ) : (
        <HotkeyLabel hotkey={value} />
      )}
    </button>
  );
}

function HotkeyLabel({ hotkey }: { hotkey: string }) {
  const { t } = useTranslation();
  if (!hotkey) return <span className="hotkey-input-hint">{t('hotkeyInput.clickToSet')}</span>;
  if (isGlobeLikeHotkey(hotkey)) return <kbd>Fn</kbd>;
  const label = formatHotkeyLabel(hotkey);
  // Split only if the hotkey itself has a plus: on Windows Control+Super reads Ctrl+Win and gives
  // two caps, while a lone key stays one cap.
  return <KeyCaps names={hotkey.includes('+') ? label.split('+') : [label]} />;
}

interface CaptureHintProps {
  heldModifiers: string[];
  isFnHeld: boolean;
  isHero: boolean;
}

function CaptureHint({ heldModifiers, isFnHeld, isHero }: CaptureHintProps) {
  const { t } = useTranslation();
  // The parent puts Fn into this list as well, so a held Fn leads to the second hint even without
  // other modifiers.
  if (heldModifiers.length === 0) {
    const isMac = getPlatform() === 'darwin';
    const [any, suggestion] = isMac
      ? (['hotkeyInput.pressAnyKeyMac', 'hotkeyInput.tryShortcutMac'] as const)
      : (['hotkeyInput.pressAnyKey', 'hotkeyInput.tryShortcut'] as const);
    return <span className="hotkey-input-hint">{t(isHero ? any : suggestion)}</span>;
  }
  const fnHint = isHero ? 'hotkeyInput.fnHeldHint' : 'hotkeyInput.fnCaptureHint';
  const keyHint = isHero ? '+' : t('hotkeyInput.keyHint');
  return (
    <span className="hotkey-input-hint">
      <KeyCaps names={heldModifiers} /> {isFnHeld ? t(fnHint) : keyHint}
    </span>
  );
}

/**
 * The names serve as React keys, so one list must not hold the same name twice.
 */
const KeyCaps = ({ names }: { names: string[] }) =>
  names.map((name, index) => (
    <Fragment key={name}>
      {index > 0 && ' + '}
      <kbd>{name}</kbd>
    </Fragment>
  ));
