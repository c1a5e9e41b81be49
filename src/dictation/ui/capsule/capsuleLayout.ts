import { clamp } from '../../../base/common/clamp.ts';
import type { CapsuleSizes, CapsuleSurface } from './capsuleMotion.ts';

const PANEL_MARGIN = 20;
const SMALLEST_MATERIAL_SCALE = 0.7;
const EFFECT_OVERSIZE = 1.18;
const ANSWER_CORNER_RADIUS = 44;
const ANSWER_WIDTH_INSET = 48;
const PRESS_GROWTH = 0.018;
const CONTAINER_STRENGTH = 0.9;

type Pair = [x: number, y: number];

/** Lengths are device pixels, origins are top left corners. */
export interface CapsuleLayout {
  /** Where the wave and the dots land in the canvas. */
  effectOrigin: Pair;
  effectSize: Pair;
  glassSize: Pair;
  panelOrigin: Pair;
  /** The glass with a margin on each side. */
  panelSize: Pair;
  margin: number;
  materialScale: number;
  cornerRadius: number;
  containerStrength: number;
}

export interface CapsuleCanvas {
  width: number;
  height: number;
  /** Device pixels in a CSS pixel. */
  dpr: number;
}

const mix = (from: number, to: number, share: number) => from + (to - from) * share;

/** Where the capsule lies in its canvas: a pill for the wave, a circle for the dots, a card for an answer. */
export function capsuleLayout(
  { width, height, dpr }: CapsuleCanvas,
  surface: CapsuleSurface,
  { expanded, answer }: CapsuleSizes,
): CapsuleLayout {
  const answered = clamp(surface.answer);
  const materialScale = mix(SMALLEST_MATERIAL_SCALE, 1, answered);
  const margin = PANEL_MARGIN * dpr * materialScale;
  const growth = 1 + PRESS_GROWTH * surface.press;
  const restWidth = mix(expanded.width, expanded.height, clamp((surface.dotsResolved + 1) / 2)) * dpr;
  const answerWidth = Math.min(answer.width * dpr, width - ANSWER_WIDTH_INSET * dpr);
  // The answer's spring may pass its target, and the size shows it.
  const innerWidth = mix(restWidth, answerWidth, surface.answer) * growth;
  const innerHeight = mix(expanded.height, answer.height, surface.answer) * dpr * growth;

  const centered = (size: Pair): Pair => [(width - size[0]) / 2, (height - size[1]) / 2];
  const panelSize: Pair = [innerWidth + 2 * margin, innerHeight + 2 * margin];
  const effectSize: Pair = [
    Math.max(1, Math.round(innerWidth * EFFECT_OVERSIZE)),
    Math.max(1, Math.round(innerHeight * EFFECT_OVERSIZE)),
  ];
  return {
    effectOrigin: centered(effectSize),
    effectSize,
    glassSize: [innerWidth, innerHeight],
    panelOrigin: centered(panelSize),
    panelSize,
    margin,
    materialScale,
    cornerRadius: capsuleCornerRadius(innerWidth, innerHeight, surface.answer, dpr),
    containerStrength: CONTAINER_STRENGTH * clamp(Math.max(surface.sharedResolved, surface.answer)),
  };
}

/** Round ends, until an answer makes it a card. */
export function capsuleCornerRadius(width: number, height: number, answer: number, dpr: number): number {
  const half = Math.min(width, height) / 2;
  return Math.min(half, mix(half, ANSWER_CORNER_RADIUS * dpr, clamp(answer)));
}
