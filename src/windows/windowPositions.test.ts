import { expect, test } from 'vitest';
import {
  fitControlPanel,
  getMainWindowPosition,
  getNotificationPosition,
  getTranscriptionPreviewPosition,
} from './windowPositions.ts';

/** A display to the right of another, with a dock at its lower edge. */
const bounds = { x: 1920, y: 0, width: 1600, height: 900 };
const workArea = { ...bounds, height: 850 };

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
  expect(getNotificationPosition({ workArea })).toEqual({ x: 3112, y: 16, width: 392, height: 92 });
});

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

test.each<[string, number, number | undefined, { x: number; y: number; width: number; height: number }]>([
  ['around its centre, up to whole pixels', 600.2, 499.1, { x: 2470, y: 120, width: 500, height: 601 }],
  ['to a low page that says how wide it is', 100, 500, { x: 2470, y: 370, width: 500, height: 100 }],
  ['to no less than 360 without a width', 100, undefined, { x: 2470, y: 240, width: 500, height: 360 }],
  ['to no more than the screen', 5000, 5000, { x: 1944, y: 19, width: 1552, height: 802 }],
  ['to its width when the given one is none', 600, Number.NaN, { x: 2470, y: 120, width: 500, height: 600 }],
  ['not at all for one pixel', 561, 501, { x: 2470, y: 140, width: 500, height: 560 }],
])('the control panel fits %s', (_case, height, width, fitted) => {
  const current = { x: 2470, y: 140, width: 500, height: 560 };
  expect(fitControlPanel(current, workArea, height, width)).toEqual({
    bounds: fitted,
    minimum: { width: 320, height: width === undefined ? 360 : 1 },
  });
});

test.each([0, -5, Number.NaN, Number.POSITIVE_INFINITY])('a content height of %s is none', (height) => {
  expect(fitControlPanel(bounds, workArea, height, 500)).toBeUndefined();
});
