export interface SmoothGradient {
  type: 'linear' | 'radial';
  /** Of a linear one, in degrees: 0 points up, 90 to the right. */
  angle?: number;
  /** Of a radial one, as shares of the stroked box. */
  cx?: number;
  cy?: number;
  r?: number;
  stops: readonly { offset: number; color: string; opacity?: number }[];
}

export interface SmoothBorder {
  width: number;
  opacity: number;
  color: string | SmoothGradient;
  style?: 'solid' | 'dashed' | 'dotted' | 'double' | 'groove' | 'ridge';
  dash?: number;
  gap?: number;
  lineCap?: 'butt' | 'round' | 'square';
}

export interface SmoothShadow {
  offsetX: number;
  offsetY: number;
  blur: number;
  spread: number;
  color: string;
  opacity: number;
}

/** What is drawn along a smooth outline, where CSS would draw ordinary corners. */
export interface SmoothCornersEffects {
  innerBorder?: SmoothBorder;
  outerBorder?: SmoothBorder;
  middleBorder?: SmoothBorder;
  innerShadow?: SmoothShadow | SmoothShadow[];
  shadow?: SmoothShadow | SmoothShadow[];
}

export const asList = <T>(one: T | T[] | undefined): T[] => [one ?? []].flat() as T[];

export const isSeen = (border: SmoothBorder | undefined): border is SmoothBorder =>
  border !== undefined && border.width > 0 && border.opacity > 0;
