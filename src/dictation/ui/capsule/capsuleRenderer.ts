import { clamp } from '../../../base/common/clamp.ts';
import type { Bands, CapsuleMotion } from './capsuleMotion.ts';
import { CapsulePasses } from './capsulePasses.ts';
import { DEFAULT_WAVE_APPEARANCE } from './effectUniforms.ts';
import { DEFAULT_GLASS_MATERIAL } from './glassUniforms.ts';

const LARGEST_DPR = 2;
const LONGEST_STEP = 0.1;
const TIME_PERIOD = 100_000;
const BRIGHTNESS_TIME = 0.05;

/**
 * Draws the capsule into a canvas, and tells the canvas when it fails (`capsule-render-error`) and when it is well
 * again after the context was lost (`capsule-render-restored`).
 */
export class CapsuleRenderer {
  /** Once it is set, nothing is drawn, unless a lost context comes back. */
  error: Error | undefined;

  readonly #element: HTMLCanvasElement;
  readonly #gl: WebGL2RenderingContext | null;
  /** None while the context is lost. */
  #passes: CapsulePasses | undefined;
  readonly #canvas = { width: 1, height: 1, dpr: 1 };
  #time = 0;
  #brightnessLow = 0;
  #lastImage: HTMLImageElement | undefined;

  constructor(canvas: HTMLCanvasElement) {
    this.#element = canvas;
    this.#gl = canvas.getContext('webgl2', {
      alpha: true,
      antialias: false,
      depth: false,
      stencil: false,
      premultipliedAlpha: true,
      preserveDrawingBuffer: false,
    });
    if (!this.#gl) {
      this.#fail(new Error('WebGL2 is unavailable.'));
      return;
    }
    canvas.addEventListener('webglcontextlost', this.#onContextLost);
    canvas.addEventListener('webglcontextrestored', this.#onContextRestored);
    this.#build(this.#gl);
  }

  render(
    motion: CapsuleMotion,
    bands: Bands,
    seconds = 0,
    glassMaterial = DEFAULT_GLASS_MATERIAL,
    waveAppearance = DEFAULT_WAVE_APPEARANCE,
  ): void {
    if (!this.#passes || this.error) return;
    try {
      const step = clamp(seconds, 0, LONGEST_STEP);
      this.#time = (this.#time + step) % TIME_PERIOD;
      this.#followVoice(bands.low, step, waveAppearance.audioBrightnessSmoothing);
      this.#fitCanvas();
      this.#passes.draw({
        canvas: this.#canvas,
        motion,
        bands,
        time: this.#time,
        brightness: this.#brightnessLow,
        glassMaterial,
        waveAppearance,
      });
      this.#element.removeAttribute('data-fallback');
    } catch (error) {
      this.#fail(error);
    }
  }

  /** Whether it draws without a graphics card. Something must have been drawn before. */
  isSlow(): boolean {
    return this.#passes?.isSlow() ?? false;
  }

  /** Shows a decoded image behind the glass. */
  setBackgroundImage(image: HTMLImageElement): void {
    this.#lastImage = image;
    if (!this.error) this.#passes?.setBackground(image);
  }

  dispose(): void {
    this.#element.removeEventListener('webglcontextlost', this.#onContextLost);
    this.#element.removeEventListener('webglcontextrestored', this.#onContextRestored);
    this.#passes?.dispose();
    this.#passes = undefined;
  }

  #build(gl: WebGL2RenderingContext): void {
    try {
      this.#passes = new CapsulePasses(gl);
      if (this.#lastImage) this.#passes.setBackground(this.#lastImage);
    } catch (error) {
      this.#fail(error);
    }
  }

  readonly #onContextLost = (event: Event): void => {
    event.preventDefault(); // else it would never come back
    this.#passes = undefined;
    this.#element.dataset.fallback = 'true';
  };

  readonly #onContextRestored = (): void => {
    this.error = undefined;
    this.#build(this.#gl as WebGL2RenderingContext);
    if (!this.error) this.#element.dispatchEvent(new Event('capsule-render-restored'));
  };

  #fail(cause: unknown): void {
    this.error = cause instanceof Error ? cause : new Error(String(cause));
    this.#element.dataset.fallback = 'true';
    const { message } = this.error;
    this.#element.dispatchEvent(new CustomEvent('capsule-render-error', { detail: { message } }));
  }

  /** The wave's brightness follows the voice without flickering. */
  #followVoice(low: number, step: number, isSmooth: boolean): void {
    const share = isSmooth && step > 0 ? 1 - Math.exp(-step / BRIGHTNESS_TIME) : 1;
    this.#brightnessLow += (clamp(low) - this.#brightnessLow) * share;
  }

  #fitCanvas(): void {
    const { clientWidth, clientHeight } = this.#element;
    // WebKit doesn't count how far the desktop's text size enlarges the page.
    const zoom = window.outerWidth / window.innerWidth || 1;
    const dpr = clamp(window.devicePixelRatio * zoom || 1, 1, LARGEST_DPR);
    const width = Math.max(1, Math.round((clientWidth || window.innerWidth || 1) * dpr));
    const height = Math.max(1, Math.round((clientHeight || window.innerHeight || 1) * dpr));
    this.#canvas.dpr = dpr;
    if (width === this.#canvas.width && height === this.#canvas.height) return;
    Object.assign(this.#canvas, { width, height });
    Object.assign(this.#element, { width, height });
  }
}
