/*
 * Draws a switch as a div that is pressed by pointer or keyboard, with its state kept here or by
 * its owner.
 */
import { mergeClassNames } from './mergeClassNames.ts';
import { pressable } from './pressable.ts';
import { useOwnState } from './useOwnState.ts';
import './toggleSwitch.css';

export interface SwitchProps {
  /** Given, its owner keeps the state. */
  value?: boolean;
  defaultValue?: boolean;
  onChange?: (isOn: boolean) => void;
  disabled?: boolean;
  ariaLabel?: string;
}

export function ToggleSwitch({
  value,
  defaultValue = false,
  onChange,
  disabled = false,
  className,
  ariaLabel,
}: SwitchProps & { className?: string }) {
  const [isOn, setIsOn] = useOwnState(value, defaultValue, onChange);
  // `role` and `tabIndex` follow the spread, so they win over what `pressable` gives. Disabled,
  // the handler stays attached but does nothing.
  return (
    <div
      {...pressable(() => disabled || setIsOn(!isOn))}
      className={mergeClassNames('toggle-switch', className)}
      role="switch"
      tabIndex={disabled ? -1 : 0}
      aria-checked={isOn}
      aria-disabled={disabled || undefined}
      aria-label={ariaLabel}
      data-state={isOn}
      data-disabled={disabled || undefined}
    />
  );
}
