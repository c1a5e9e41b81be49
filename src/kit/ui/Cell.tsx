/*
 * Lays out list rows: an optional start, a body and an optional end, with ready-made pieces to
 * fill them. The pieces hang on `Cell` as properties and are exported by name as well. They only
 * give markup and classes, and the look comes from the stylesheet. The editable text leaves its
 * value to the owner, while the switch row shares one state between the row and the switch in its
 * end.
 */
import { CircleX } from 'lucide-react';
import type { ChangeEventHandler, ComponentProps, ElementType, HTMLAttributes, ReactNode, Ref } from 'react';
import { mergeClassNames } from './mergeClassNames.ts';
import { type SwitchProps, ToggleSwitch } from './ToggleSwitch.tsx';
import { Typography } from './Typography.tsx';
import { useOwnState } from './useOwnState.ts';
import './cell.css';

export interface CellProps extends HTMLAttributes<HTMLElement> {
  /** What to render; default: a div. */
  as?: ElementType;
  ref?: Ref<HTMLElement>;
  start?: ReactNode;
  end?: ReactNode;
}

/** A row of a list. One that does something is `pressable`. */
export function Cell({ as: Element = 'div', start, end, children, className, ...others }: CellProps) {
  // An empty `start` or `end` leaves no box behind. `ref` isn't taken out above, so it reaches the
  // element with the other props.
  return (
    <Element className={mergeClassNames('cell', className)} {...others}>
      {start && <div className="cell-start">{start}</div>}
      <div className="cell-body">{children}</div>
      {end && <div className="cell-end">{end}</div>}
    </Element>
  );
}

// The functions are declared further down, which works because function declarations are hoisted.
Cell.Start = CellStart;
Cell.End = CellEnd;
Cell.Part = CellPart;
Cell.Text = CellText;
Cell.Editable = CellEditable;
Cell.Switch = CellSwitch;

export interface CellStartProps {
  type: 'Image' | 'Icon';
  src?: string;
  iconType?: ReactNode;
}

/**
 * `src` counts only for an image and `iconType` only for an icon. The empty `alt` marks the image
 * as decoration.
 */
export function CellStart({ type, src, iconType }: CellStartProps) {
  if (type === 'Image') return <img className="cell-image" src={src} alt="" />;
  return <div className="cell-icon">{iconType}</div>;
}

export function CellEnd({ label, caption }: { label: ReactNode; caption?: ReactNode }) {
  return (
    <>
      <Typography variant="body" weight="regular" className="cell-title">
        {label}
      </Typography>
      {caption && (
        <Typography variant="subheadline2" weight="regular" className="cell-end-caption">
          {caption}
        </Typography>
      )}
    </>
  );
}

export interface CellTextProps {
  type?: 'Accent';
  title: ReactNode;
  description?: ReactNode;
  caption?: ReactNode;
  bold?: boolean;
}

export function CellText({ type, title, description, caption, bold }: CellTextProps) {
  // The small last line is the caption, or the description where there is no caption. With
  // description "A" and caption "B", A stands above in the larger style and B below; with "A"
  // alone, A takes the small line and isn't shown twice.
  const lastLine = caption || description;
  return (
    <>
      <Typography
        variant="body"
        weight={bold ? 'medium' : 'regular'}
        className="cell-title"
        data-accent={type === 'Accent' || undefined}
      >
        {title}
      </Typography>
      {caption && description && (
        <Typography variant="subheadline1" weight="regular" className="cell-description">
          {description}
        </Typography>
      )}
      {lastLine && (
        <Typography variant="subheadline2" weight="regular" className="cell-caption">
          {lastLine}
        </Typography>
      )}
    </>
  );
}

/**
 * The picker's props matter only for `ColorPicker`, which in turn ignores `children`.
 */
export interface CellPartProps extends ColorPickerProps {
  /** `Picker` holds a value, `Dropdown` what a `select` in it has chosen, `Switch` a switch, `Chevron` nothing. */
  type?: 'Picker' | 'Dropdown' | 'Switch' | 'Chevron' | 'ColorPicker';
  /** Another style of the kit's parts, such as `refused`. */
  className?: string;
  children?: ReactNode;
}

/**
 * Both names get the prefix: type `Switch` with class `refused` gives `part-switch part-refused`.
 * A `className` from elsewhere therefore won't match its own styles here.
 */
export function CellPart({ type, className, children, ...picker }: CellPartProps) {
  return (
    <Typography
      variant="body"
      weight="regular"
      className={mergeClassNames(type && `part-${type.toLowerCase()}`, className && `part-${className}`)}
    >
      {type === 'ColorPicker' ? <ColorPicker {...picker} /> : children}
    </Typography>
  );
}

interface ColorPickerProps {
  value?: string;
  onChange?: ChangeEventHandler<HTMLInputElement>;
  inputRef?: Ref<HTMLInputElement>;
  id?: string;
  name?: string;
  showValue?: boolean;
}

/**
 * `id` falls back to `name`, so `name` has to come before it in the list. The label finds its
 * input by that id, so several pickers on one page need different names or ids. The label shows
 * the `value` that was passed in, not what the input holds by itself.
 */
function ColorPicker({ inputRef, name = 'color', id = name, showValue = true, ...input }: ColorPickerProps) {
  return (
    <>
      <input type="color" ref={inputRef} name={name} id={id} {...input} />
      {showValue && <label htmlFor={id}>{input.value}</label>}
    </>
  );
}

/**
 * The input's own `value` and `onChange` are left out because here the value must be a string and
 * the callback gets the text instead of the event.
 */
export interface CellEditableProps extends Omit<ComponentProps<'input'>, 'value' | 'onChange'> {
  label: string;
  value: string;
  /** Without it the text can only be read. */
  onChange?: (text: string) => void;
  /**
   * Shows the clear button. Emptying `value` is up to the owner, as the field keeps no text of its
   * own.
   */
  onClear?: () => void;
}

/**
 * `input` is spread in the middle: it may replace the type, the placeholder or `readOnly`, but not
 * `value` and `onChange`, which follow it. `label` serves as both the accessible name and the
 * placeholder.
 */
export function CellEditable({ label, value, onChange, onClear, ...input }: CellEditableProps) {
  return (
    <Typography variant="body" weight="regular" className="cell-editable" data-empty={!value || undefined}>
      <input
        type="text"
        aria-label={label}
        placeholder={label}
        readOnly={!onChange}
        {...input}
        value={value}
        onChange={(event) => onChange?.(event.target.value)}
      />
      {onClear && (
        <button type="button" aria-label="Очистить" onClick={onClear}>
          <CircleX width={20} height={22} />
        </button>
      )}
    </Typography>
  );
}

/**
 * The row's own `onChange` and `defaultValue` are dropped so that those of the switch can take
 * their names.
 */
export type CellSwitchProps = Omit<CellProps, 'onChange' | 'defaultValue'> & SwitchProps;

/** A click anywhere on the row turns the switch; the keyboard finds the switch itself. */
export function CellSwitch({
  value,
  defaultValue = false,
  onChange,
  disabled = false,
  ariaLabel,
  ...cell
}: CellSwitchProps) {
  // The row and the switch both set this one state, so they can't disagree.
  const [isOn, setIsOn] = useOwnState(value, defaultValue, onChange);
  return (
    <Cell
      {...cell}
      onClick={(event) => {
        // Keeps the click from handlers around the row, even when the switch is disabled. An
        // `onClick` or `end` passed in `cell` has no effect, as those given here come after the
        // spread.
        event.stopPropagation();
        if (!disabled) setIsOn(!isOn);
      }}
      end={
        <CellPart type="Switch">
          <ToggleSwitch value={isOn} onChange={setIsOn} disabled={disabled} ariaLabel={ariaLabel} />
        </CellPart>
      }
    />
  );
}
