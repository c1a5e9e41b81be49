/*
 * Checks the arithmetic that places and sizes the windows, with plain rectangles and no shell.
 * Most cases share one display that starts at x 1920, so a formula that forgets the display's own
 * origin fails. The expected numbers follow from the sizes and margins in the configuration and
 * must change with them.
 */
import { expect, test } from 'vitest';
import {
  fitControlPanel,
  getControlPanelTop,
  getMainWindowPosition,
  getNotificationPosition,
  getTranscriptionPreviewPosition,
} from './windowPositions.ts';

/** A display to the right of another, with a dock at its lower edge. */
const bounds = { x: 1920, y: 0, width: 1600, height: 900 };
const workArea = { ...bounds, height: 850 };

// Centred, x is 1920 + (1600 - 168) / 2 = 2636 and y is 900 - 119 - 115 = 666. At a height of 200
// the same sum gives -34, which is held at 0.
test.each([
  ['centred above the lower edge, over the dock', bounds, undefined, { x: 2636, y: 666 }],
  ['below the upper edge', bounds, 'top', { x: 2636, y: 115 }],
  ['on a display narrower than itself', { ...bounds, width: 100 }, undefined, { x: 1920, y: 666 }],
  ['on a display that is too low', { ...bounds, height: 200 }, undefined, { x: 2636, y: 0 }],
] as const)('the dictation panel stands %s', (_case, bounds, placement, place) => {
  expect(getMainWindowPosition({ bounds }, undefined, placement)).toEqual({
    ...place,
    width: 168,
    height: 119,
  });
});

test('the notification sits in the upper right corner', () => {
  // x is 3520 - 392 - 16.
  expect(getNotificationPosition({ workArea })).toEqual({ x: 3112, y: 16, width: 392, height: 92 });
});

// The wider preview shares the panel's centre: 2636 + (168 - 460) / 2 = 2490, and 666 - 132 - 8 =
// 526. Beside the edge the sums give 1774 and -130, so both are moved inside.
test.each([
  ['over the panel', { x: 2636, y: 666 }, { x: 2490, y: 526 }],
  ['within the screen beside a panel at its edge', { x: 1920, y: 10 }, { x: 1920, y: 0 }],
])('the preview stands %s', (_case, panel, place) => {
  expect(getTranscriptionPreviewPosition({ workArea }, { ...panel, width: 168, height: 119 })).toEqual({
    ...place,
    width: 460,
    height: 132,
  });
});

// The full-screen case is 1600 - 48 = 1552 wide, but only 850 - 140 = 710 high, because the top
// edge stays put.
test.each<[string, number, number | undefined, { x: number; y: number; width: number; height: number }]>([
  ['from its top, up to whole pixels', 600.2, 499.1, { x: 2470, y: 140, width: 500, height: 601 }],
  ['to a low page that says how wide it is', 100, 500, { x: 2470, y: 140, width: 500, height: 100 }],
  ['to no less than 360 without a width', 100, undefined, { x: 2470, y: 140, width: 500, height: 360 }],
  ['to no more than the screen below it', 5000, 5000, { x: 1944, y: 140, width: 1552, height: 710 }],
  ['to its width when the given one is none', 600, Number.NaN, { x: 2470, y: 140, width: 500, height: 600 }],
  ['not at all for one pixel too many', 559, 499, { x: 2470, y: 140, width: 500, height: 560 }],
])('the control panel fits %s', (_case, height, width, fitted) => {
  const current = { x: 2470, y: 140, width: 500, height: 560 };
  // NaN still counts as a given width, so only undefined brings the minimum of 360.
  expect(fitControlPanel(current, workArea, height, width)).toEqual({
    bounds: fitted,
    minimum: { width: 320, height: width === undefined ? 360 : 1 },
  });
});

test('the control panel moves up for another view only, and not where one is at its highest', () => {
  const low = { x: 2470, y: 600, width: 500, height: 200 };
  // Below y 600 there are 250 pixels left; a new view may instead rise to 850 - 700 = 150.
  expect(fitControlPanel(low, workArea, 700, 500)?.bounds).toMatchObject({ y: 600, height: 250 });
  expect(fitControlPanel(low, workArea, 700, 500, true)?.bounds).toMatchObject({ y: 150, height: 700 });
  expect([getControlPanelTop({ workArea }), getControlPanelTop({ workArea: laptop })]).toEqual([80, 52]);
});
/**
 * Declared after the test that uses it, which works because test bodies run once the module has
 * been evaluated.
 */
const laptop = { x: 0, y: 26, width: 1366, height: 742 };

test.each([0, -5, Number.NaN, Number.POSITIVE_INFINITY])('a content height of %s is none', (height) => {
  expect(fitControlPanel(bounds, workArea, height, 500)).toBeUndefined();
});
