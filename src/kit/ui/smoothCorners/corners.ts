export type CurveKind = 'squircle' | 'superellipse' | 'clothoid' | 'arc';

/** Lengths are CSS pixels. */
export interface CornerConfig {
  radius: number;
  curve?: CurveKind;
  /** How far a squircle or clothoid reaches beyond its radius, from 0 to 1. */
  smoothing?: number;
  /** Of a superellipse; 2 makes a circle. */
  exponent?: number;
  /** Where a squircle's smoothing doesn't fit: keep it and shorten the handles, or make less of it. */
  preserveSmoothing?: boolean;
}

export const CORNERS = ['topLeft', 'topRight', 'bottomLeft', 'bottomRight'] as const;
export type Corner = (typeof CORNERS)[number];
export type PerCorner<T> = Record<Corner, T>;

/** One for all corners, or each its own: a radius or a whole record. */
export type SmoothCornersConfig = CornerConfig | Partial<PerCorner<number | CornerConfig>>;

export type NormalizedCorner = Required<CornerConfig>;

export const isUniform = (config: SmoothCornersConfig): config is CornerConfig => 'radius' in config;

export const eachCorner = <T>(make: (corner: Corner) => T) =>
  Object.fromEntries(CORNERS.map((corner) => [corner, make(corner)])) as PerCorner<T>;

export function normalizeCorners(config: SmoothCornersConfig): PerCorner<NormalizedCorner> {
  return eachCorner((name) => {
    const corner = isUniform(config) ? config : (config[name] ?? 0);
    const given = typeof corner === 'number' ? { radius: corner } : corner;
    return {
      radius: given.radius,
      curve: given.curve ?? 'squircle',
      smoothing: given.smoothing ?? 0.65,
      exponent: given.exponent ?? 4,
      preserveSmoothing: given.preserveSmoothing ?? true,
    };
  });
}

/** The corners of a box that is larger by `delta` on every side. */
export function offsetCorners(config: SmoothCornersConfig, delta: number): SmoothCornersConfig {
  if (delta === 0) return config;
  const grow = (radius: number) => Math.max(0, radius + delta);
  if (isUniform(config)) return { ...config, radius: grow(config.radius) };
  const growCorner = (corner: number | CornerConfig | undefined) =>
    typeof corner === 'object' ? { ...corner, radius: grow(corner.radius) } : corner && grow(corner);
  return Object.fromEntries(Object.entries(config).map(([name, corner]) => [name, growCorner(corner)]));
}

export interface DistributedCorner {
  radius: number;
  /** What the corner may take of each of its two sides. */
  roundingAndSmoothingBudget: number;
}

/** The neighbours across the horizontal and the vertical side. */
const neighbours: PerCorner<[Corner, Corner]> = {
  topLeft: ['topRight', 'bottomLeft'],
  topRight: ['topLeft', 'bottomRight'],
  bottomLeft: ['bottomRight', 'topLeft'],
  bottomRight: ['bottomLeft', 'topRight'],
};

/** Fits the radii into a box. The largest is served first, the others get what it leaves. */
export function distributeCornerRadii({
  width,
  height,
  ...radii
}: Record<`${Corner}CornerRadius`, number> & {
  width: number;
  height: number;
}): PerCorner<DistributedCorner> {
  const wanted = eachCorner((corner) => radii[`${corner}CornerRadius`]);
  const isSame = CORNERS.every((corner) => wanted[corner] === wanted.topLeft);
  if (isSame && Math.min(wanted.topLeft, width, height) > 0) {
    const half = Math.min(width, height) / 2;
    return eachCorner(() => ({ radius: Math.min(wanted.topLeft, half), roundingAndSmoothingBudget: half }));
  }
  const fitted: Partial<PerCorner<DistributedCorner>> = {};
  for (const corner of CORNERS.toSorted((one, other) => wanted[other] - wanted[one])) {
    const radius = wanted[corner];
    const share = (neighbour: Corner, side: number) => {
      const served = fitted[neighbour];
      const other = served?.radius ?? wanted[neighbour];
      if (radius === 0 && other === 0) return 0;
      return served ? side - served.roundingAndSmoothingBudget : (radius / (radius + other)) * side;
    };
    const [beside, beyond] = neighbours[corner];
    const budget = Math.min(share(beside, width), share(beyond, height));
    fitted[corner] = { radius: Math.min(radius, budget), roundingAndSmoothingBudget: budget };
  }
  return fitted as PerCorner<DistributedCorner>;
}
