import { clamp } from '../../../base/common/clamp.ts';
import type { CurveKind } from './corners.ts';
import { type Command, type CornerCode, type Point, writeCommands } from './pathText.ts';
import { recall } from './recall.ts';

export interface CornerCurve {
  /** How far from the corner the sides end and the curve begins. */
  p: number;
  pathSegment: (corner: CornerCode) => string;
}

export interface CurveParams {
  cornerRadius: number;
  smoothing: number;
  exponent: number;
  preserveSmoothing: boolean;
  roundingAndSmoothingBudget: number;
}

export const EMPTY_CORNER_CURVE: CornerCurve = { p: 0, pathSegment: () => '' };

/** The commands are those of the top right corner, from its upper side to its right one. */
export const cornerCurve = (p: number, commands: readonly Command[]): CornerCurve => ({
  p,
  pathSegment: (corner) => writeCommands(commands, corner),
});

export interface SquircleCornerParams {
  a: number;
  b: number;
  c: number;
  d: number;
  p: number;
  /** How far the circular part reaches along each side. */
  arcSectionLength: number;
  cornerRadius: number;
}

/** A squircle's corner: a handle of `a`, `b` and `c` into an arc, and the same out of it. */
export function getCornerPathParams({
  cornerRadius,
  cornerSmoothing,
  preserveSmoothing,
  roundingAndSmoothingBudget: budget,
}: {
  cornerRadius: number;
  cornerSmoothing: number;
  preserveSmoothing: boolean;
  roundingAndSmoothingBudget: number;
}): SquircleCornerParams {
  if (cornerRadius <= 0) return { a: 0, b: 0, c: 0, d: 0, p: 0, arcSectionLength: 0, cornerRadius: 0 };
  let smoothing = cornerSmoothing;
  let p = (1 + smoothing) * cornerRadius;
  if (!preserveSmoothing) {
    smoothing = Math.min(smoothing, budget / cornerRadius - 1);
    p = Math.min(p, budget);
  }
  const turn = (Math.PI / 4) * smoothing; // of each handle; the arc makes the rest of the quarter
  const arcSectionLength = Math.sin(Math.PI / 4 - turn) * cornerRadius * Math.SQRT2;
  const handle = cornerRadius * Math.tan(turn / 2);
  const c = handle * Math.cos(turn);
  const d = c * Math.tan(turn);
  let b = (p - arcSectionLength - c - d) / 3;
  let a = 2 * b;
  if (preserveSmoothing && p > budget) {
    const room = budget - d - arcSectionLength - c;
    b = Math.min(b, room - room / 6);
    a = room - b;
    p = budget;
  }
  return { a, b, c, d, p, arcSectionLength, cornerRadius };
}

export function squircleCorner({ smoothing, ...corner }: CurveParams): CornerCurve {
  const params = getCornerPathParams({ ...corner, cornerSmoothing: smoothing });
  const { a, b, c, d, p, arcSectionLength, cornerRadius: radius } = params;
  if (radius <= 0) return EMPTY_CORNER_CURVE;
  return cornerCurve(p, [
    [
      [a, 0],
      [a + b, 0],
      [a + b + c, d],
    ],
    { radius, to: [arcSectionLength, arcSectionLength] },
    [
      [d, c],
      [d, b + c],
      [d, a + b + c],
    ],
  ]);
}

/** A point of a curve, and the way it goes on from there. */
interface Sample {
  at: Point;
  towards: Point;
}

export function superellipseCorner({
  cornerRadius,
  exponent,
  roundingAndSmoothingBudget,
}: CurveParams): CornerCurve {
  const radius = Math.min(cornerRadius, roundingAndSmoothingBudget);
  if (radius <= 0) return EMPTY_CORNER_CURVE;
  const power = 2 / Math.max(2, Number.isFinite(exponent) ? exponent : 4);
  const pointAt = (angle: number): Point => [
    radius * Math.sin(angle) ** power,
    radius * (1 - Math.cos(angle) ** power),
  ];
  const sampleAt = (angle: number): Sample => {
    const x = Math.sin(angle) ** (power - 1) * Math.cos(angle);
    const y = Math.cos(angle) ** (power - 1) * Math.sin(angle);
    const length = Math.hypot(x, y);
    return { at: pointAt(angle), towards: [x / length, y / length] };
  };
  const step = Math.PI / 12;
  const start: Sample = { at: [0, 0], towards: [1, 0] };
  const first = sampleAt(2 * step);
  const second = sampleAt(4 * step);
  const end: Sample = { at: [radius, radius], towards: [0, 1] };
  return cornerCurve(radius, [
    cubicThrough(start, pointAt(step), first),
    cubicThrough(first, pointAt(3 * step), second),
    cubicThrough(second, pointAt(5 * step), end),
  ]);
}

/** The cubic from one sample to another that passes a third point half-way. */
function cubicThrough({ at: [x0, y0], towards: [u0, v0] }: Sample, [x, y]: Point, to: Sample): Command {
  const [u1, v1] = to.towards;
  const [width, height] = [to.at[0] - x0, to.at[1] - y0];
  const [dx, dy] = [(8 / 3) * (x - x0 - width / 2), (8 / 3) * (y - y0 - height / 2)];
  const determinant = u1 * v0 - u0 * v1;
  const out = determinant && (u1 * dy - v1 * dx) / determinant;
  const into = determinant && (u0 * dy - v0 * dx) / determinant;
  return [
    [out * u0, out * v0],
    [width - into * u1, height - into * v1],
    [width, height],
  ];
}

/** Like a road's bend: the curvature grows steadily into an arc, and falls steadily behind it. */
export function clothoidCorner({
  cornerRadius,
  smoothing,
  roundingAndSmoothingBudget: budget,
}: CurveParams): CornerCurve {
  if (cornerRadius <= 0) return EMPTY_CORNER_CURVE;
  const share = clamp(smoothing, 0, 1);
  const turn = (Math.PI / 4) * share;
  const length = (Math.PI / 2) * cornerRadius * share;
  const [sin, cos] = [Math.sin(turn), Math.cos(turn)];
  const [endX, endY] = clothoidPoint(length, turn);
  const full = endX - cornerRadius * sin + endY + cornerRadius * cos;
  const scale = Math.min(1, budget / full);
  const p = full * scale;
  if (p <= 0) return EMPTY_CORNER_CURVE;

  const radius = cornerRadius * scale;
  const [x, y] = [endX * scale, endY * scale];
  const [middleX, middleY] = clothoidPoint(length / 2, turn / 4).map((part) => part * scale) as [
    number,
    number,
  ];
  // So that the cubic passes the spiral's middle too.
  const into = sin > 1e-12 ? ((8 / 3) * (y / 2 - middleY)) / sin : 0;
  const out = (8 / 3) * (middleX - x / 2) + into * cos;
  const commands: Command[] = [];
  if (length > 0) {
    commands.push([
      [out, 0],
      [x - into * cos, y - into * sin],
      [x, y],
    ]);
  }
  if (Math.PI / 2 - 2 * turn > 1e-6) commands.push({ radius, to: [p - x - y, p - x - y] });
  if (length > 0) {
    commands.push([
      [into * sin, into * cos],
      [y, x - out],
      [y, x],
    ]);
  }
  return cornerCurve(p, commands);
}

/** Where a spiral that starts along x has come to after a length and a turn: the series of Fresnel's integrals. */
function clothoidPoint(length: number, turn: number): Point {
  let [x, y, term] = [0, 0, length];
  for (let n = 0; n < 20; n += 2) {
    x += term / (2 * n + 1);
    term *= turn / (n + 1);
    y += term / (2 * n + 3);
    term *= -turn / (n + 2);
  }
  return [x, y];
}

export function arcCorner({ cornerRadius, roundingAndSmoothingBudget }: CurveParams): CornerCurve {
  const radius = Math.min(cornerRadius, roundingAndSmoothingBudget);
  return radius > 0 ? cornerCurve(radius, [{ radius, to: [radius, radius] }]) : EMPTY_CORNER_CURVE;
}

export const CORNER_CURVES: Record<CurveKind, (params: CurveParams) => CornerCurve> = {
  arc: arcCorner,
  squircle: squircleCorner,
  superellipse: superellipseCorner,
  clothoid: clothoidCorner,
};

const curves = new Map<string, CornerCurve>();

/** Boxes change their size with every frame of an animation, but hardly ever their corners. */
export function getCachedCornerCurve(
  kind: CurveKind,
  build: (params: CurveParams) => CornerCurve,
  params: CurveParams,
): CornerCurve {
  const { cornerRadius, smoothing, exponent, preserveSmoothing, roundingAndSmoothingBudget } = params;
  const numbers = [cornerRadius, smoothing, exponent, Number(preserveSmoothing), roundingAndSmoothingBudget];
  if (!numbers.every(Number.isFinite)) return build(params);
  return recall(curves, 64, [kind, ...numbers].join('|'), () => {
    const { p, pathSegment } = build(params);
    const segments: Partial<Record<CornerCode, string>> = {};
    return {
      p,
      pathSegment(corner) {
        segments[corner] ??= pathSegment(corner);
        return segments[corner];
      },
    };
  });
}
