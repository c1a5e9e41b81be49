import { useRef } from 'react';
import { Cell } from '../../../kit/ui/Cell.tsx';

interface ChoiceRowProps {
  title: string;
  options: [value: string, name: string][];
  value: string;
  onChange: (value: string) => void;
  /** For names that may be too long to be shown whole. */
  hasTooltip?: boolean;
}

/** A row with one of several values. The choice is the system's own, unseen; a press anywhere on the row opens it. */
export function ChoiceRow({ title, options, value, onChange, hasTooltip = false }: ChoiceRowProps) {
  const select = useRef<HTMLSelectElement>(null);
  const chosen = options.find(([option]) => option === value)?.[1] ?? options[0]?.[1];
  const tooltip = hasTooltip ? chosen : undefined;
  return (
    <Cell
      onClick={({ target }) => {
        if (target !== select.current) select.current?.dispatchEvent(new MouseEvent('mousedown'));
      }}
      end={
        <Cell.Part type="Dropdown">
          <span className="chosen" title={tooltip}>
            {chosen}
          </span>
          <select
            ref={select}
            key={options.join()} // screen readers go on reading the options that it had at first
            aria-label={title}
            title={tooltip}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          >
            {options.map(([option, name]) => (
              <option key={option} value={option}>
                {name}
              </option>
            ))}
          </select>
        </Cell.Part>
      }
    >
      <Cell.Text title={title} />
    </Cell>
  );
}
