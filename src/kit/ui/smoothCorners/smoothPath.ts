/*
 * Turns a box's size and corner settings into SVG path text. Empty boxes and plain rectangles are
 * answered at once. Four equal squircle corners whose radius fits the shorter side, but whose
 * smoothing does not, go to `buildNearCapsulePath`; the rest go to `joinCorners`, which fits the
 * radii and links the curves with straight lines. Both walk clockwise, so each piece has to begin
 * where the one before it ended. `createSmoothPathCache` keeps finished outlines and relies on
 * `setOptions` being called before other corners are drawn.
 */
import {
  CORNER_CURVES,
  type CornerCurve,
  cornerCurve,
  getCachedCornerCurve,
  getCornerPathParams,
  type SquircleCornerParams,
} from './cornerCurves.ts';
import {
  type Corner,
  distributeCornerRadii,
  type NormalizedCorner,
  normalizeCorners,
  type PerCorner,
  type SmoothCornersConfig,
} from './corners.ts';
import { type CornerCode, fixed, type Point, writeCommands } from './pathText.ts';
import { recall } from './recall.ts';

/**
 * Slack for comparing lengths that went through divisions, so that a radius equal to half a side
 * still counts as equal.
 */
const ROUNDING = 1e-9;

/** The outline of a box as an SVG path, clockwise. */
export function buildSmoothCornersPath(width: number, height: number, config: SmoothCornersConfig): string {
  if (width <= 0 || height <= 0) return 'M 0 0 H 0 V 0 H 0 Z';
  const corners = normalizeCorners(config);
  const all = Object.values(corners);
  if (all.every(({ radius }) => radius <= 0)) return `M 0 0 H ${width} V ${height} H 0 Z`;

  const { radius, smoothing, preserveSmoothing } = corners.topLeft;
  // The top left corner is compared with itself too, so four equal corners of another curve than
  // the squircle are not uniform here.
  const isUniform = all.every(
    (corner) => corner.radius === radius && isSameSquircle(corner, corners.topLeft),
  );
  const round = Math.min(radius, width / 2, height / 2);
  const half = Math.min(width, height) / 2;
  // At 200 by 50 with smoothing 0.6, `half` is 25. A radius of 20 passes, as 20 < 25 < 32. A
  // radius of 15 has room for all its smoothing (24), and one of 25 makes a true half circle; both
  // go to `joinCorners`.
  const fitsOnlyRadius = round + ROUNDING < half && half < (1 + smoothing) * round - ROUNDING;
  return isUniform && round > 0 && fitsOnlyRadius
    ? buildNearCapsulePath(width, height, round, smoothing, preserveSmoothing)
    : joinCorners(width, height, corners);
}

export const smoothCornersClipPath = (width: number, height: number, config: SmoothCornersConfig): string =>
  `path("${buildSmoothCornersPath(width, height, config)}")`;

/**
 * Radii are left out, so callers compare them on their own.
 */
const isSameSquircle = (one: NormalizedCorner, other: NormalizedCorner) =>
  one.curve === 'squircle' &&
  other.curve === 'squircle' &&
  one.smoothing === other.smoothing &&
  one.preserveSmoothing === other.preserveSmoothing;

/** Straight sides between the corners. Two corners that make a half circle of a shorter side are drawn as one. */
function joinCorners(width: number, height: number, corners: PerCorner<NormalizedCorner>): string {
  const fitted = distributeCornerRadii({
    topLeftCornerRadius: corners.topLeft.radius,
    topRightCornerRadius: corners.topRight.radius,
    bottomRightCornerRadius: corners.bottomRight.radius,
    bottomLeftCornerRadius: corners.bottomLeft.radius,
    width,
    height,
  });
  const built: Partial<PerCorner<CornerCurve>> = {};
  // Built on first use and kept for this call: the top left curve serves both the start and the
  // end of the path, and corners covered by a capsule end are not built.
  const curve = (name: Corner): CornerCurve => {
    const { curve: kind, ...corner } = corners[name];
    const { radius: cornerRadius, roundingAndSmoothingBudget } = fitted[name];
    built[name] ??= getCachedCornerCurve(kind, CORNER_CURVES[kind], {
      ...corner,
      cornerRadius,
      roundingAndSmoothingBudget,
    });
    return built[name];
  };
  const [short, long] = [Math.min(width, height) / 2, Math.max(width, height) / 2];
  // One curve for two corners, or undefined unless both fitted radii are half the shorter side and
  // their smoothing agrees. The smoothing may run along half of the longer side.
  const capsuleEnd = (one: Corner, other: Corner): CornerCurve | undefined => {
    const isRound = (name: Corner) => Math.abs(fitted[name].radius - short) <= ROUNDING;
    if (!isRound(one) || !isRound(other) || !isSameSquircle(corners[one], corners[other])) return;
    const { smoothing, preserveSmoothing } = corners[one];
    return capsuleEndCurve(getCapsuleEndParams(short, smoothing, preserveSmoothing, long));
  };
  // A square counts as landscape, so only one pair of opposite ends is tried and the two pairs
  // cannot claim the same corner.
  const isLandscape = width >= height;
  const right = isLandscape ? capsuleEnd('topRight', 'bottomRight') : undefined;
  const left = isLandscape ? capsuleEnd('topLeft', 'bottomLeft') : undefined;
  const top = isLandscape ? undefined : capsuleEnd('topLeft', 'topRight');
  const bottom = isLandscape ? undefined : capsuleEnd('bottomLeft', 'bottomRight');

  const [W, H] = [fixed(width), fixed(height)];
  const then = ({ pathSegment }: CornerCurve, code: CornerCode) => {
    const segment = pathSegment(code);
    return segment && ` ${segment}`;
  };
  const parts: string[] = [];
  // A top end starts on the left side and comes down on the right one, which covers both upper
  // corners. In the same way `right` replaces the bottom right corner below, `bottom` the bottom
  // left one, and `left` the top left one.
  if (top) {
    parts.push(`M 0 ${fixed(top.p)}${then(top, 'TL')}`);
  } else {
    const bend = right ?? curve('topRight');
    parts.push(`M ${fixed((left ?? curve('topLeft')).p)} 0`);
    parts.push(`L ${fixed(width - bend.p)} 0${then(bend, 'TR')}`);
  }
  if (!right) {
    const bend = bottom ?? curve('bottomRight');
    parts.push(`L ${W} ${fixed(height - bend.p)}${then(bend, 'BR')}`);
  }
  if (!bottom) {
    const bend = left ?? curve('bottomLeft');
    parts.push(`L ${fixed(bend.p)} ${H}${then(bend, 'BL')}`);
  }
  // A left end has already come back to the starting point, so nothing is added for it.
  if (top) parts.push(`L 0 ${fixed(top.p)}`);
  else if (!left) parts.push(`L 0 ${fixed(curve('topLeft').p)}${then(curve('topLeft'), 'TL')}`);
  return [...parts, 'Z'].join(' ');
}

/**
 * Caps the smoothing where (1 + smoothing) * radius would exceed the budget: radius 25 with budget
 * 30 allows 0.2 of a wanted 0.6. The budget must be at least the radius, or the smoothing turns
 * negative.
 */
export function getCapsuleEndParams(
  radius: number,
  smoothing: number,
  preserveSmoothing: boolean,
  budget: number,
): SquircleCornerParams {
  return getCornerPathParams({
    cornerRadius: radius,
    cornerSmoothing: Math.min(smoothing, budget / radius - 1),
    preserveSmoothing,
    roundingAndSmoothingBudget: budget,
  });
}

/** In from one long side, round, and out along the other. */
function capsuleEndCurve({ a, b, c, d, p, cornerRadius: radius }: SquircleCornerParams): CornerCurve {
  const along = a + b + c;
  // What is left to the tip of the end, at `p` across and `radius` down. The second half mirrors
  // the first, so the whole curve ends 2 * radius below its start.
  const [x, y] = [p - along, radius - d];
  return cornerCurve(p, [
    [
      [a, 0],
      [a + b, 0],
      [along, d],
    ],
    { radius, to: [x, y] },
    { radius, to: [-x, y] },
    [
      [-c, d],
      [-b - c, d],
      [-along, d],
    ],
  ]);
}

/** The corners' directions, clockwise from the top right: back along the side before it, on along the next. */
const turns: [back: Point, on: Point][] = [
  [
    [-1, 0],
    [0, 1],
  ],
  [
    [0, -1],
    [-1, 0],
  ],
  [
    [1, 0],
    [0, -1],
  ],
  [
    [0, 1],
    [1, 0],
  ],
];

/** Where the short sides have room for the radius but not for all its smoothing: each side smooths as it can. */
export function buildNearCapsulePath(
  width: number,
  height: number,
  radius: number,
  smoothing: number,
  preserveSmoothing: boolean,
): string {
  // Smoothing for the corners' share of one side, from 0 up to what was asked. At 200 by 50 with
  // radius 20 and smoothing 0.6, the width allows 0.6 and the height 25 / 20 - 1 = 0.25. They take
  // 27 and 11.25 degrees of the quarter turn, and the arc keeps 51.75.
  const handles = (side: number) => {
    const fitting = Math.max(0, Math.min(side / 2 / radius - 1, smoothing));
    const { a, b, p } = getCornerPathParams({
      cornerRadius: radius,
      cornerSmoothing: fitting,
      preserveSmoothing,
      roundingAndSmoothingBudget: side / 2,
    });
    const turn = (Math.PI / 4) * fitting;
    return { a, b, p, sin: radius * Math.sin(turn), cos: radius * Math.cos(turn) };
  };
  const [horizontal, vertical] = [handles(width), handles(height)];

  const parts = turns.map(([back, on]) => {
    // A corner is entered along one side and left along the other, so its two halves can differ in
    // smoothing.
    const [into, out] = back[0] ? [horizontal, vertical] : [vertical, horizontal];
    /** The point that lies so far from the corner, back along one side and on along the other. */
    const at = (backBy: number, onBy: number): Point => [
      back[0] * backBy + on[0] * onBy,
      back[1] * backBy + on[1] * onBy,
    ];
    // `back` and `on` both point away from the corner, so a negative sum puts it on the right or
    // bottom edge.
    const corner: Point = [back[0] + on[0] < 0 ? width : 0, back[1] + on[1] < 0 ? height : 0];
    const start = at(into.p, 0);
    const end = at(0, out.p);
    const arcStart = at(radius - into.sin, radius - into.cos);
    const arcEnd = at(radius - out.cos, radius - out.sin);
    // With a smoothing of 1 on both sides each takes 45 degrees and the arc shrinks to a point. It
    // is then left out, and the last curve starts from `arcStart`.
    const hasArc = Math.hypot(...from(arcStart, arcEnd)) > 1e-6;
    const last = hasArc ? arcEnd : arcStart;
    const commands = writeCommands([
      [at(-into.a, 0), at(-into.a - into.b, 0), from(start, arcStart)],
      ...(hasArc ? [{ radius, to: from(arcStart, arcEnd) }] : []),
      [from(last, at(0, out.p - out.a - out.b)), from(last, at(0, out.p - out.a)), from(last, end)],
    ]);
    return `L ${fixed(corner[0] + start[0])} ${fixed(corner[1] + start[1])} ${commands}`;
  });
  return [`M ${fixed(horizontal.p)} ${fixed(0)}`, ...parts, 'Z'].join(' ');
}

const from = ([x0, y0]: Point, [x, y]: Point): [number, number] => [x - x0, y - y0];

/** Outlines by size and inset, for one box. */
export function createSmoothPathCache(config?: SmoothCornersConfig) {
  const outlines = new Map<string, string>();
  let known: string | undefined;
  // The key holds no corners, and `corners` matters only when an outline has to be built. `inset`
  // does not alter the size drawn; it only keeps entries apart.
  const getPath = (width: number, height: number, corners: SmoothCornersConfig, inset: number) =>
    recall(outlines, 128, [width, height, inset].join(':'), () =>
      buildSmoothCornersPath(width, height, corners),
    );
  /** Must precede the outlines of other corners; those that differ by a shadow's spread go by their inset. */
  const setOptions = (corners: SmoothCornersConfig) => {
    // Compared as text, so a new object with the same content keeps the outlines.
    const text = JSON.stringify(corners);
    if (text === known) return;
    known = text;
    outlines.clear();
  };
  if (config) setOptions(config);
  return Object.assign(getPath, { setOptions, _size: () => outlines.size });
}
