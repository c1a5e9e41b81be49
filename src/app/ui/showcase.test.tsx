// @vitest-environment happy-dom
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import AppShowcase from './AppShowcase.tsx';

it('nothing that is pressed in the gallery reaches the main process', async () => {
  const { calls } = stubBridge();
  render(<AppShowcase />);
  const controls = ['button', 'switch'].flatMap((role) => screen.getAllByRole(role));
  for (const control of controls) fireEvent.click(control);
  await new Promise((resolve) => setTimeout(resolve));
  expect(calls).toEqual([]);
});
