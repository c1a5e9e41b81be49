import type { CapsuleLayout } from './capsuleLayout.ts';

/** Lengths are CSS pixels. */
export interface GlassMaterial {
  /** How far from the rim the scene is read there; negative is further inside. */
  refractAmount: number;
  highlightHeight: number;
  /** How squarely the rim must face a light to catch it, up to 1. */
  highlightCut: number;
  highlightAmount: number;
}

export const DEFAULT_GLASS_MATERIAL: GlassMaterial = {
  refractAmount: -32,
  highlightHeight: 2.2,
  highlightCut: 0.52,
  highlightAmount: 0.72,
};

const GLASS_DEPTH = 18;
const noChip = [0, 0, 0, 0];

export function buildGlassUniforms(
  layout: CapsuleLayout,
  dpr: number,
  material: GlassMaterial,
  presence: number,
): Record<string, unknown> {
  const scale = dpr * layout.materialScale;
  return {
    uPanelSize: layout.panelSize,
    uPanelOrigin: layout.panelOrigin,
    uMarginPx: layout.margin,
    uCornerRadius: layout.cornerRadius,
    uHeight: GLASS_DEPTH * scale,
    uCurvature: 1,
    uRefractAmount: material.refractAmount * scale,
    uAngle: 0,
    uGradRadialMix: 0.08,
    uKeyAngle: Math.PI / 4,
    uFillAngle: Math.PI * 1.25,
    uHlHeight: material.highlightHeight * scale,
    uHlCut: material.highlightCut,
    uHlNorm: 8,
    uHlAmount: material.highlightAmount,
    uHlCurv: 1,
    uTransparentOutside: 1,
    uPresence: presence,
    uChip0: noChip,
    uChip1: noChip,
    uChip2: noChip,
    uChipState: [0, 0, 0],
    uChipHover: [0, 0, 0],
    uChipRefract: -22 * dpr,
    uChipHeight: 7 * dpr,
    uChipHlAmount: 0.6,
    uChipFace: 0.1,
  };
}
