/*
 * Checks single corner curves, the sharing of a side between two radii, finished outlines and both
 * caches. Curves and outlines are compared with exact path texts, so a change in the fourth
 * decimal or in the choice of commands fails. A broader test walks along the outlines of many
 * corner settings and checks just their straight sides. The cache tests count builds or kept
 * entries instead of looking at the paths.
 */
import { expect, it } from 'vitest';
import {
  CORNER_CURVES,
  type CurveParams,
  getCachedCornerCurve,
  getCornerPathParams,
  squircleCorner,
} from './cornerCurves.ts';
import { type CurveKind, distributeCornerRadii, type SmoothCornersConfig } from './corners.ts';
import { buildSmoothCornersPath, createSmoothPathCache } from './smoothPath.ts';

/**
 * The budget of 100 is more than this corner asks for: 16 · (1 + 0.6) = 25.6.
 */
const corner: CurveParams = {
  cornerRadius: 16,
  smoothing: 0.6,
  exponent: 4,
  preserveSmoothing: true,
  roundingAndSmoothingBudget: 100,
};

// With a budget of 20, p is 5.6 short of 25.6. Preserved smoothing takes these 5.6 from a alone
// (8.9608 to 3.3608) and leaves b as it was; otherwise both shrink and a stays twice b.
it.each([
  ['all it wants', { preserveSmoothing: true, roundingAndSmoothingBudget: 100 }, [8.9608, 4.4804, 25.6]],
  ['shorter handles', { preserveSmoothing: true, roundingAndSmoothingBudget: 20 }, [3.3608, 4.4804, 20]],
  ['less smoothing', { preserveSmoothing: false, roundingAndSmoothingBudget: 20 }, [3.7172, 1.8586, 20]],
])('a squircle gets %s', (_, room, expected) => {
  const { a, b, p } = getCornerPathParams({ cornerRadius: 16, cornerSmoothing: 0.6, ...room });
  expect([a, b, p].map((length) => Number(length.toFixed(4)))).toEqual(expected);
});

// Most rows use values at or beyond the edge of the sensible range, which must still give a usable
// path. The steps to the right of a superellipse add up to its radius: 8.0000 + 5.8564 + 2.1436 =
// 16.
it.each<[CurveKind, Partial<CurveParams>, string]>([
  ['arc', {}, 'a 16.0000 16.0000 0 0 1 16.0000 16.0000'],
  ['squircle', { smoothing: 0, cornerRadius: 0 }, ''],
  [
    'superellipse',
    { exponent: 1 }, // less than a circle's: a circle
    'c 2.8086 0.0000 5.5677 0.7393 8.0000 2.1436 c 2.4323 1.4043 4.4521 3.4241 5.8564 5.8564 c 1.4043 2.4323 2.1436 5.1914 2.1436 8.0000',
  ],
  [
    'superellipse',
    { exponent: Number.NaN },
    'c 8.3247 0.0000 9.6104 0.3631 11.3137 1.1103 c 1.6754 0.7350 2.8410 1.9006 3.5760 3.5760 c 0.7472 1.7033 1.1103 2.9890 1.1103 11.3137',
  ],
  ['clothoid', { smoothing: -1 }, 'a 16.0000 16.0000 0 0 1 16.0000 16.0000'],
  [
    'clothoid',
    { smoothing: 1.5 }, // no arc is left
    'c 8.0867 0.0000 17.4193 0.0887 23.6261 6.2955 c 6.2067 6.2067 6.2955 15.5394 6.2955 23.6261',
  ],
])('%s with %j', (kind, params, segment) => {
  expect(CORNER_CURVES[kind]({ ...corner, ...params }).pathSegment('TR')).toBe(segment);
});

it('the largest radius is served first', () => {
  // The top side of 100 is split 40 to 10, which gives budgets of 80 and 20 that fill it exactly.
  const fitted = distributeCornerRadii({
    topLeftCornerRadius: 40,
    topRightCornerRadius: 10,
    bottomRightCornerRadius: 0,
    bottomLeftCornerRadius: 0,
    width: 100,
    height: 100,
  });
  expect(fitted.topLeft).toEqual({ radius: 40, roundingAndSmoothingBudget: 80 });
  expect(fitted.topRight).toEqual({ radius: 10, roundingAndSmoothingBudget: 20 });
});

// The half circles take 22.7724 + 10.2276 = 33 along the long side but 2.5501 + 17.4499 = 20 down
// the short one, so no vertical line is left between them. In the last row the smoothing wants 26
// · 1.6 = 41.6, gets it along the top, and has to make do with 30, half the height, at the sides.
it.each<[name: string, width: number, height: number, config: SmoothCornersConfig, outline: string]>([
  ['no box', 0, 50, { radius: 8 }, 'M 0 0 H 0 V 0 H 0 Z'],
  ['no corners', 300, 40, { topLeft: 0 }, 'M 0 0 H 300 V 40 H 0 Z'],
  [
    'two half circles',
    100,
    40,
    { radius: 20 },
    'M 33.0000 0 L 67.0000 0 c 12.1460 0.0000 18.2189 0.0000 22.7724 2.5501 a 20.0000 20.0000 0 0 1 10.2276 17.4499 a 20.0000 20.0000 0 0 1 -10.2276 17.4499 c -4.5535 2.5501 -10.6265 2.5501 -22.7724 2.5501 L 33.0000 40.0000 c -12.1460 0.0000 -18.2189 0.0000 -22.7724 -2.5501 a 20.0000 20.0000 0 0 1 -10.2276 -17.4499 a 20.0000 20.0000 0 0 1 10.2276 -17.4499 c 4.5535 -2.5501 10.6265 -2.5501 22.7724 -2.5501 Z',
  ],
  [
    'short sides without room for the smoothing',
    300,
    60,
    { radius: 26, smoothing: 0.6 },
    'M 41.6000 0.0000 L 258.4000 0.0000 c 14.5614 0.0000 21.8420 0.0000 27.4038 2.8338 a 26.0000 26.0000 0 0 1 14.0067 20.0322 c 0.1896 1.5612 0.1896 3.4188 0.1896 7.1340 L 300.0000 30.0000 c 0.0000 3.7151 0.0000 5.5727 -0.1896 7.1340 a 26.0000 26.0000 0 0 1 -14.0067 20.0322 c -5.5617 2.8338 -12.8424 2.8338 -27.4038 2.8338 L 41.6000 60.0000 c -14.5614 0.0000 -21.8420 0.0000 -27.4038 -2.8338 a 26.0000 26.0000 0 0 1 -14.0067 -20.0322 c -0.1896 -1.5612 -0.1896 -3.4188 -0.1896 -7.1340 L 0.0000 30.0000 c 0.0000 -3.7151 0.0000 -5.5727 0.1896 -7.1340 a 26.0000 26.0000 0 0 1 14.0067 -20.0322 c 5.5617 -2.8338 12.8424 -2.8338 27.4038 -2.8338 Z',
  ],
])('the outline of %s', (_, width, height, config, outline) => {
  expect(buildSmoothCornersPath(width, height, config)).toBe(outline);
});

const kinds = ['squircle', 'superellipse', 'clothoid', 'arc'] as const;
/**
 * Includes radii too large for some of the boxes, corners left out and neighbours of unequal size.
 */
const configs: SmoothCornersConfig[] = [
  ...kinds.flatMap((curve) => [10, 26, 60].map((radius) => ({ radius, curve }))),
  { topLeft: 30, topRight: 4, bottomRight: { radius: 90, curve: 'arc' } },
  { topRight: 20, bottomRight: 20, topLeft: 4 },
  { topLeft: 20, topRight: 20, bottomLeft: 4 },
  { radius: 18, preserveSmoothing: false },
];

/**
 * Rounding absorbs what the four decimals leave over, and `toBe` and `toEqual` tell -0 from 0.
 */
const whole = (length: number) => Math.round(length) + 0; // never -0

it.each(configs)('its sides are straight and run clockwise: %j', (config) => {
  for (const [width, height] of [
    [200, 100],
    [100, 40],
    [40, 100],
    [60, 60],
  ] as const) {
    const outline = buildSmoothCornersPath(width, height, config);
    // Splits before each letter. The last two numbers of a curve, an arc or a line are its end
    // point; `Z` has none and gets the start below.
    const commands = outline.split(/ (?=[a-zA-Z])/).map((text) => ({
      name: text.charAt(0),
      to: text.split(' ').slice(-2).map(Number) as [x: number, y: number],
    }));
    const start = (commands.shift() as (typeof commands)[0]).to;
    let [x, y] = start;
    for (const { name, to } of commands) {
      // Curves and arcs are written relative to the current point, lines are not.
      if ('ca'.includes(name)) {
        [x, y] = [x + to[0], y + to[1]];
        continue;
      }
      const [nextX, nextY] = name === 'Z' ? start : to;
      // A slanted side would step in both directions. In a box of 200 by 100, a step to the right
      // must run at y = 0 and one to the left at y = 100, both without any descent.
      const [right, down] = [whole(nextX - x), whole(nextY - y)];
      // To the right along the top, down along the right side, and so on.
      if (right) expect([whole(y), down], outline).toEqual([right > 0 ? 0 : height, 0]);
      else if (down) expect(whole(x), outline).toBe(down > 0 ? width : 0);
      [x, y] = [nextX, nextY];
    }
  }
});

it('a curve is built once, unless too many others came between', () => {
  let built = 0;
  const get = (cornerRadius: number, smoothing = 0.6) =>
    getCachedCornerCurve(
      'squircle',
      (params) => {
        built++;
        return squircleCorner(params);
      },
      { ...corner, cornerRadius, smoothing },
    );
  for (const radius of [1000, 1000]) get(radius);
  expect(built).toBe(1);
  // These 63 radii and the first make 64 curves. Asking for 1000 again builds nothing and makes
  // 1001 the longest unused.
  for (let radius = 1001; radius < 1064; radius++) get(radius);
  get(1000);
  expect(built).toBe(64);
  // One curve too many: 1064 pushes out 1001, which therefore has to be built again.
  for (const radius of [1064, 1001]) get(radius);
  expect(built).toBe(66);
  // A smoothing that is not a number is built on both calls.
  for (const smoothing of [Number.NaN, Number.NaN]) get(1001, smoothing);
  expect(built).toBe(68);
});

it('outlines are kept until the corners change', () => {
  const outline = createSmoothPathCache({ radius: 8 });
  // Three calls but two different insets, hence two outlines. Equal corners in a new object keep
  // them; another radius empties the cache.
  for (const inset of [0, 0, 4]) outline(100, 40, { radius: 8 }, inset);
  outline.setOptions({ radius: 8 });
  expect(outline._size()).toBe(2);
  outline.setOptions({ radius: 9 });
  expect(outline._size()).toBe(0);
});
