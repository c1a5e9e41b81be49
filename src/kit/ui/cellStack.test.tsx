// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { Cell } from './Cell.tsx';
import { CellStack, type CellStackProps, layerTarget } from './CellStack.tsx';

beforeEach(() => {
  document.body.className = 'apple';
});
afterEach(cleanup);

/** Without the features that animate it: what a press does shows at once. */
function renderStack(props: Omit<CellStackProps, 'children'> = {}) {
  render(
    <CellStack {...props}>
      <CellStack.Morph rotateEndOnExpand>
        <Cell end={<Cell.Text title="v" />}>
          <Cell.Text title="Closed" />
        </Cell>
        <Cell end={<Cell.Text title="x" />}>
          <Cell.Text title="Open" />
        </Cell>
      </CellStack.Morph>
      <Cell.Switch ariaLabel="Sounds">
        <Cell.Text title="Sounds" />
      </Cell.Switch>
    </CellStack>,
  );
}

/**
 * Only the first card has this role, and `getByRole` throws if there is a second match.
 */
const trigger = () => screen.getByRole('button');
const isOpen = () => trigger().getAttribute('aria-expanded') === 'true';

it('a closed stack opens by a click anywhere, an open one closes only by its first card', () => {
  renderStack();
  expect(trigger().textContent).toBe('Closedv');
  // The card behind is mounted but hidden from assistive technology, so a query by role passes
  // over it.
  expect(screen.queryByRole('switch')).toBeNull();
  fireEvent.click(screen.getByRole('group'));
  expect(isOpen()).toBe(true);
  // The title is now the second cell's, but the end is still `v` and not `x`: it is turned, not
  // swapped.
  expect(trigger().textContent).toBe('Openv');
  const sounds = screen.getByRole('switch');
  // Neither a card behind nor the group itself may close the open pile.
  fireEvent.click(sounds);
  fireEvent.click(screen.getByText('Sounds'));
  fireEvent.click(screen.getByRole('group'));
  expect(isOpen()).toBe(true);
  fireEvent.keyDown(trigger(), { key: ' ' });
  expect(isOpen()).toBe(false);
});

it('a stack whose owner keeps the state only asks', () => {
  const onExpandedChange = vi.fn();
  renderStack({ expanded: false, onExpandedChange });
  fireEvent.click(trigger());
  // One call, not two: if the press also reached the group, its handler would ask again, as the
  // pile is still closed.
  expect(onExpandedChange.mock.calls).toEqual([[true]]);
  expect(isOpen()).toBe(false);
});

it('of the cards behind, only the next one is seen', () => {
  const seen = [0, 1, 2, 3].map((depth) => layerTarget(depth, false));
  // The offset goes on growing by 13 for cards that can't be seen.
  expect(seen.map(({ y }) => y)).toEqual([0, 13, 26, 39]);
  expect(seen.map(({ opacity }) => opacity)).toEqual([1, 0.5, 0, 0]);
});
