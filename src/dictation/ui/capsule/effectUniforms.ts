/*
 * Gathers the values for the wave's and the dots' shaders into flat records, ready to be set by
 * name. Fixed tuning comes from the constants, and what moves comes from the motion's surface, the
 * voice and the appearance. Both builders return a new record and change none of their inputs, so
 * they can run in each frame without any order between them.
 */
import { clamp } from '../../../base/common/clamp.ts';
import type { Bands, CapsuleMotion, CapsuleSurface } from './capsuleMotion.ts';

export type Color = readonly [red: number, green: number, blue: number];

export interface WaveAppearance {
  /** Three of each; values from 0 to 1. */
  baseColors: readonly Color[];
  /** What the base colours turn to where the wave is bright. */
  highlightColors: readonly Color[];
  /**
   * Rounded, then held from 1 to 8: 2.6 becomes 3, and 0 becomes 1.
   */
  waveCount: number;
  /** How much the voice brightens the wave, from 0 to 1. */
  audioBrightnessResponse: number;
  /**
   * Not a uniform: the renderer reads it to decide whether the brightness eases towards the voice
   * or jumps to it.
   */
  audioBrightnessSmoothing: boolean;
}

/**
 * Serves as both base and highlight colours by default, so bright parts keep their hue.
 */
const colors: readonly Color[] = [
  [0, 1, 0],
  [0, 123 / 255, 1],
  [1, 1, 1],
];

export const DEFAULT_WAVE_APPEARANCE: WaveAppearance = {
  baseColors: colors,
  highlightColors: colors,
  waveCount: 3,
  audioBrightnessResponse: 1,
  audioBrightnessSmoothing: true,
};

/** All but `audioScale`, which multiplies the voice, are uniforms of these names. */
export const WAVE_UNIFORM_DEFAULTS = {
  audioScale: 1,
  uWhiteClip: 1,
  uUnresolvedScale: 0.14,
  uAmplitude: 0.22,
  uFreq: 1.1,
  uAberrationFreq: 1,
  uWaveSpeed: -1,
  uWaveScale: 0.9,
  uAberration: 2.6,
  uThickness: 3,
  uIntensity: 2,
  uFalloff: 1.7,
  uEdgeMask: 0.4,
  uEdgeMaskInset: 0,
  uBandFill: 30_000,
  uBandFillThickness: 0.08,
  uSoftness: 2.5,
  uLowAmplitude: 6,
  uLowIntensity: 1.5,
  uMidAberration: 0.8,
  uMidAberrationAmplitude: 0.05,
  uMidBandFill: 0,
  uMidSoftness: 0.4,
  uHighAberration: 0.5,
  uHighAberrationAmplitude: 0.06,
};

/**
 * Splits off the one entry that is no uniform, so that the spread below sends only names meant for
 * the shader.
 */
const { audioScale, ...waveUniforms } = WAVE_UNIFORM_DEFAULTS;

const DOTS_UNIFORMS = {
  uAnchor: [0.5, 0.5],
  uRotation: 1.4,
  uRingRadius: 0.45,
  uDotRadius: 0.1,
  uPairOffset: 0.085,
  uPairSmoothness: 0.2,
  uSmoothness: 0.2,
  uScaleDuration: 2,
  uScaleStagger: 0.167,
  uScaleMin: 0.001,
  uScaleMax: 0.65,
  uGlowIntensity: 0.04,
  uFalloffPower: 0.7,
  uGlowFadeStart: 0,
  uGlowFadeEnd: 0.7,
  uDotsAberration: -0.05,
  uCenterCore: 0.5,
  uDotsScale: 1,
};

/**
 * Turns a list into single uniforms: `uProgress` with [0, 0.5] gives `uProgress0: 0` and
 * `uProgress1: 0.5`. The order of the list is therefore part of the contract.
 */
const numbered = (prefix: string, values: readonly unknown[]) =>
  Object.fromEntries(values.map((value, index) => [`${prefix}${index}`, value]));

/**
 * Without a smoothed brightness, the low band is used as it is. `uLow` takes the raw band either
 * way, so smoothing affects the brightness but not the other reactions to the voice.
 */
export function buildWaveUniforms(
  surface: CapsuleSurface,
  bands: Bands,
  appearance: WaveAppearance,
  brightness = bands.low,
): Record<string, unknown> {
  return {
    ...waveUniforms,
    uResolved: surface.waveResolved,
    uLayerOpacity: surface.waveLayerOpacity,
    uEffectScale: surface.effectScale,
    uAnchor: [0.5, 0.5],
    uWavePhase: surface.wavePhase,
    uLow: bands.low * audioScale,
    uMid: bands.mid * audioScale,
    uHigh: bands.high * audioScale,
    uBrightnessLow: clamp(brightness),
    ...numbered('uWaveColor', appearance.baseColors),
    ...numbered('uWaveHighlightColor', appearance.highlightColors),
    uWaveCount: clamp(Math.round(appearance.waveCount), 1, 8),
    uAudioBrightnessResponse: clamp(appearance.audioBrightnessResponse),
  };
}

/**
 * The progress is passed on unclamped, so a dot whose spring swings past its side is drawn past
 * it.
 */
export function buildDotsUniforms(
  surface: CapsuleSurface,
  progress: CapsuleMotion['progress'],
): Record<string, unknown> {
  return {
    ...DOTS_UNIFORMS,
    uEffectScale: surface.effectScale,
    uAppear: surface.dotsAppear,
    uGather: surface.gather,
    uCharge: surface.charge,
    uFlash: surface.flash,
    ...numbered(
      'uProgress',
      progress.map(({ value }) => value),
    ),
  };
}
