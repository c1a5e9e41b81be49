// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { versionLabel } from './AppLogo.tsx';
import { Cell } from './Cell.tsx';

beforeEach(() => {
  document.body.className = 'apple';
});
afterEach(cleanup);

const isOn = () => screen.getByRole('switch').getAttribute('aria-checked') === 'true';

it('a row turns its switch by a click anywhere, and nobody around it hears of that', () => {
  const onChange = vi.fn();
  const around = vi.fn();
  render(
    // biome-ignore lint/a11y: stands for any pressable surroundings
    <div onClick={around} onKeyDown={around}>
      <Cell.Switch onChange={onChange} ariaLabel="Sounds">
        <Cell.Text title="Sounds" />
      </Cell.Switch>
    </div>,
  );
  fireEvent.click(screen.getByRole('switch', { name: 'Sounds' }));
  expect(isOn()).toBe(true);
  // This click lands on the text and not on the switch, so it is the row that has to handle it.
  fireEvent.click(screen.getByText('Sounds'));
  expect(isOn()).toBe(false);
  fireEvent.keyDown(screen.getByRole('switch'), { key: ' ' });
  // A held key sends repeats; if this one counted, the switch would be off again.
  fireEvent.keyDown(screen.getByRole('switch'), { key: ' ', repeat: true });
  expect(isOn()).toBe(true);
  // Four events make three changes. A press handled by both the switch and its row would show here
  // as an extra call.
  expect(onChange.mock.calls).toEqual([[true], [false], [true]]);
  // A click or key that bubbled out of the row would set off a pressable parent as well.
  expect(around).not.toHaveBeenCalled();
});

it('a switch whose owner keeps the state only asks, and a disabled one not even that', () => {
  const onChange = vi.fn();
  const row = (disabled: boolean) => (
    <Cell.Switch value={false} onChange={onChange} disabled={disabled}>
      Sounds
    </Cell.Switch>
  );
  const { rerender } = render(row(false));
  fireEvent.click(screen.getByRole('switch'));
  expect(onChange.mock.calls).toEqual([[true]]);
  // The owner was asked for true but still passes false, so false is what shows.
  expect(isOn()).toBe(false);

  // The same switch and the same spy go on, so the count below includes the call from before.
  rerender(row(true));
  for (const target of [screen.getByRole('switch'), screen.getByText('Sounds')]) fireEvent.click(target);
  fireEvent.keyDown(screen.getByRole('switch'), { key: 'Enter' });
  // Two clicks and an Enter have added nothing.
  expect(onChange).toHaveBeenCalledTimes(1);
  expect(screen.getByRole('switch').tabIndex).toBe(-1);
});

it('a text can be edited only where somebody takes it', () => {
  const onChange = vi.fn();
  const { rerender } = render(<Cell.Editable label="Name" value="V" onChange={onChange} />);
  const input = () => screen.getByRole('textbox', { name: 'Name' }) as HTMLInputElement;
  fireEvent.change(input(), { target: { value: 'Vorlen' } });
  expect(onChange.mock.calls).toEqual([['Vorlen']]);
  // The owner hasn't passed the new text, so React puts the old value back into the input.
  expect(input().value).toBe('V');
  rerender(<Cell.Editable label="Name" value="V" />);
  expect(input().readOnly).toBe(true);
});

it.each([
  ['2.0.0', '2.0'],
  ['2.1', '2.1'],
  ['2.1.3', '2.1.3'],
  ['2.0.0.0', '2.0.0'],
])('version %s is called %s', (version, label) => {
  expect(versionLabel(version)).toBe(label);
});
