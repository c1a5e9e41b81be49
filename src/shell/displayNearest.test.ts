/*
 * Checks `displayNearest` with points on, between and beyond three displays of unequal size, one
 * of them at negative coordinates.
 */
import { expect, test } from 'vitest';
import type { Display } from './contract.ts';
import { displayNearest } from './displayNearest.ts';

const display = (id: number, x: number, y: number, width: number, height: number): Display => {
  const bounds = { x, y, width, height };
  return { id, bounds, workArea: bounds };
};

test.each([
  ['inside the first', 1919, 500, 1],
  ['the first column of the second', 1920, 500, 2],
  ['below the second, which is lower than the first', 2200, 900, 2],
  ['in the gap, nearer to the first', 1900, 1090, 1],
  ['far to the left of all', -3000, -50, 3],
])('a point %s', (_, x, y, id) => {
  const displays = [
    display(1, 0, 0, 1920, 1080),
    display(2, 1920, 0, 1280, 800),
    display(3, -1000, 0, 1000, 600),
  ];
  // For 1900, 1090 the first display is 11 away, its last row being 1079, and the second about
  // 292.
  expect(displayNearest(displays, { x, y }).id).toBe(id);
});
