// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { MotionGlobalConfig } from 'motion/react';
import { afterEach, expect, it, vi } from 'vitest';
import AppShowcase from './AppShowcase.tsx';
import { SimulatedDownloadCard } from './ShowcaseScreens.tsx';

// Set for the whole file, so views reach their final state without waiting for motion.
MotionGlobalConfig.skipAnimations = true;
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

it('everything in the gallery can be pressed without an application behind it', async () => {
  const report = vi.spyOn(console, 'error');
  render(<AppShowcase />);
  // Collected before the first click: what a click brings up later is not pressed.
  const controls = ['button', 'switch'].flatMap((role) => screen.getAllByRole(role));
  expect(controls.length).toBeGreaterThan(10);
  // The async `act` also waits for updates that follow from promises, so their errors are reported
  // before the check.
  await act(async () => {
    for (const control of controls) fireEvent.click(control);
  });
  expect(report).not.toHaveBeenCalled();
});

it('the model is downloaded again and again', () => {
  vi.useFakeTimers();
  render(<SimulatedDownloadCard />);
  // The waits add up: 0, 2700, 5300 and 5920 ms after drawing. The last step passes the end, and
  // the card is back at 0%.
  const shown = [0, 2700, 2600, 620].map((wait) => {
    act(() => void vi.advanceTimersByTime(wait));
    return screen.getByText(/%$/).textContent;
  });
  expect(shown).toEqual(['0%', '38%', '74%', '0%']);
});
