import { clamp } from '../../../base/common/clamp.ts';
import { type Bands, type CapsuleState, createCapsuleMotion } from './capsuleMotion.ts';
import { LEAST_LIGHT } from './capsulePasses.ts';
import { CapsuleRenderer } from './capsuleRenderer.ts';
import type { WaveAppearance } from './effectUniforms.ts';
import type { GlassMaterial } from './glassUniforms.ts';

/** What may change with every frame. */
export interface CapsuleLook {
  audioLevel: number;
  timeScale: number;
  glassMaterial: GlassMaterial;
  waveAppearance: WaveAppearance;
}

const LONGEST_STEP = 0.1;
const SETTLING_FRAMES = 120;

export const SILENT_BANDS: Bands = { low: 0, mid: 0, high: 0 };

export function levelToBands(level: number): Bands {
  const low = clamp(level);
  return { low, mid: 0.82 * low, high: 0.58 * low };
}

/** Moves and draws a capsule on a canvas, or shows it at rest to people who want less motion. */
export class CapsuleAnimation {
  readonly #look: { readonly current: CapsuleLook };
  readonly #onGone: () => void;
  readonly #motion = createCapsuleMotion();
  readonly #renderer: CapsuleRenderer;
  readonly #stillness = matchMedia('(prefers-reduced-motion: reduce)');
  readonly #isSlow: boolean;
  #isWanted = false;
  #pendingFrame = 0;
  #lastTime = 0;
  #isResting = false;

  constructor(canvas: HTMLCanvasElement, look: { readonly current: CapsuleLook }, onGone: () => void) {
    this.#look = look;
    this.#onGone = onGone;
    this.#renderer = new CapsuleRenderer(canvas);
    // The system compiles a shader when it first draws with it, and keeps the result on disk. That can take half a
    // second, which no dictation should wait for: both looks are drawn while nothing of them can be seen.
    for (const state of ['thinking', 'listening'] as const) {
      this.#motion.select(state);
      this.#settle();
      this.#draw(SILENT_BANDS, 0);
    }
    this.#isSlow = this.#renderer.isSlow();
  }

  /** Without a state it fades, and tells when it is gone. */
  show(state: CapsuleState | undefined): void {
    this.#isWanted = state !== undefined;
    if (state && state !== this.#motion.state) this.#motion.select(state);
    if (!this.#isVisible()) this.#settle(); // it comes with its wave
    this.#motion.setPresent(this.#isWanted);
    this.resume();
  }

  resume(): void {
    if (this.#stillness.matches) {
      this.#settle();
      this.#draw(SILENT_BANDS, 0);
    }
    if (this.#pendingFrame) return;
    this.#lastTime = performance.now();
    this.#isResting = true; // the next frame draws
    this.#goOn();
  }

  /** A moving capsule takes its new look with the next frame; a still one has to be told. */
  lookChanged(): void {
    if (this.#stillness.matches) this.#draw(SILENT_BANDS, 0);
  }

  stop(): void {
    cancelAnimationFrame(this.#pendingFrame);
    this.#renderer.dispose();
  }

  /**
   * Without a graphics card every second frame is left out. Drawing would take the processor from the recognition; and
   * WebKit asks for a frame while another thread still reads the last one, where Mesa, if both draw at once, may end
   * the page's process.
   */
  readonly #onFrame = (time: number): void => {
    this.#isResting = this.#isSlow && !this.#isResting;
    if (!this.#isResting) this.#advance(time);
    this.#goOn();
  };

  #goOn(): void {
    const isMoving =
      !this.#stillness.matches && !this.#renderer.error && (this.#isWanted || this.#isVisible());
    this.#pendingFrame = isMoving ? requestAnimationFrame(this.#onFrame) : 0;
    if (!isMoving && !this.#isWanted) this.#onGone();
  }

  #isVisible = () => this.#motion.surface.presence > LEAST_LIGHT;

  #settle(): void {
    for (let frame = 0; frame < SETTLING_FRAMES; frame++) this.#motion.tick(1 / 60, SILENT_BANDS);
  }

  #advance(time: number): void {
    const { audioLevel, timeScale } = this.#look.current;
    const seconds = clamp((time - this.#lastTime) / 1000, 0, LONGEST_STEP) * timeScale;
    this.#lastTime = time;
    const bands = this.#motion.state === 'listening' ? levelToBands(audioLevel) : SILENT_BANDS;
    this.#motion.tick(seconds, bands);
    this.#draw(bands, seconds);
  }

  #draw(bands: Bands, seconds: number): void {
    const { glassMaterial, waveAppearance } = this.#look.current;
    this.#renderer.render(this.#motion, bands, seconds, glassMaterial, waveAppearance);
  }
}
