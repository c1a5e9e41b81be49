/*
 * Draws one frame by handing textures down a chain: the effect goes into a small target of its
 * own, the scene into one as large as the canvas, and the glass onto the canvas. `draw` works out
 * the layout once, so all passes agree on where things lie. Programs, targets and the background
 * live as long as the instance, and a new background shows from the next `draw`. `isSlow` times
 * the state that the last `draw` left behind, so it needs one before it.
 */
import { type CapsuleCanvas, type CapsuleLayout, capsuleLayout } from './capsuleLayout.ts';
import type { Bands, CapsuleMotion } from './capsuleMotion.ts';
import { buildDotsUniforms, buildWaveUniforms, type WaveAppearance } from './effectUniforms.ts';
import { buildGlassUniforms, type GlassMaterial } from './glassUniforms.ts';
import {
  createLinearClampTexture,
  deleteRenderTarget,
  fitRenderTarget,
  type RenderTarget,
} from './renderTarget.ts';
import { createShaderProgram, type ShaderProgram, setUniform } from './shaderProgram.ts';
import { fragmentShaders } from './shaders.ts';

export interface CapsuleFrame {
  canvas: CapsuleCanvas;
  motion: CapsuleMotion;
  bands: Bands;
  time: number;
  /**
   * Kept apart from `bands.low`, because the renderer may have smoothed it over time.
   */
  brightness: number;
  glassMaterial: GlassMaterial;
  waveAppearance: WaveAppearance;
}

/** Less leaves no trace in eight bits. */
export const LEAST_LIGHT = 1 / 512;
/** To ask for so many repetitions of the last pass takes no millisecond; a processor then draws for at least seven. */
const REPETITIONS = 20;
/**
 * In milliseconds, for all the repetitions together.
 */
const LONGEST_OF_A_CARD = 2;
/**
 * One opaque pixel, so that the sampler has a complete texture before an image is set.
 */
const PLACEHOLDER = new Uint8Array([3, 4, 8, 255]);

/**
 * The capsule is drawn in three passes: the wave and the dots; the scene that holds them; the glass in front, which is
 * all that the canvas shows. This holds what they need of one context.
 */
export class CapsulePasses {
  readonly #gl: WebGL2RenderingContext;
  /**
   * Bound once in the constructor and left bound. This class attaches no buffers to it; a draw
   * merely counts three vertices.
   */
  readonly #vertexArray: WebGLVertexArrayObject;
  readonly #programs: Record<keyof typeof fragmentShaders, ShaderProgram>;
  readonly #background: WebGLTexture;
  /**
   * Replaced as a whole by `setBackground` and passed to both the scene and the glass, so the two
   * agree on whether an image is there.
   */
  #backgroundUniforms = { uTextureSize: [1, 1], uBackgroundReady: 0 };
  #effect: RenderTarget | undefined;
  #scene: RenderTarget | undefined;

  constructor(gl: WebGL2RenderingContext) {
    this.#gl = gl;
    this.#vertexArray = gl.createVertexArray();
    this.#programs = {
      wave: createShaderProgram(gl, fragmentShaders.wave, 'wave'),
      dots: createShaderProgram(gl, fragmentShaders.dots, 'dots'),
      background: createShaderProgram(gl, fragmentShaders.background, 'background'),
      effectComposite: createShaderProgram(gl, fragmentShaders.effectComposite, 'effect composite'),
      glassComposite: createShaderProgram(gl, fragmentShaders.glassComposite, 'glass composite'),
    };
    this.#background = createLinearClampTexture(gl);
    // Binds nothing itself: it relies on the texture just created still being bound.
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, PLACEHOLDER);
    gl.bindVertexArray(this.#vertexArray);
    gl.blendFunc(gl.ONE, gl.ONE_MINUS_SRC_ALPHA); // all colours are premultiplied
  }

  setBackground(image: HTMLImageElement): void {
    const gl = this.#gl;
    // This lands on whichever unit was last active. Nothing needs restoring, because `#draw` binds
    // its textures anew.
    gl.bindTexture(gl.TEXTURE_2D, this.#background);
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, image);
    // An image that reports no size counts as one pixel, which keeps zeros out of `uTextureSize`.
    this.#backgroundUniforms = {
      uTextureSize: [image.naturalWidth || image.width || 1, image.naturalHeight || image.height || 1],
      uBackgroundReady: 1,
    };
  }

  draw(frame: CapsuleFrame): void {
    const { width, height } = frame.canvas;
    const layout = capsuleLayout(frame.canvas, frame.motion.surface, frame.motion.sizes);
    // The effect's size follows the springs and may change from frame to frame, so the target is
    // fitted before each use.
    this.#effect = fitRenderTarget(this.#gl, this.#effect, ...layout.effectSize);
    this.#scene = fitRenderTarget(this.#gl, this.#scene, width, height);
    // Each pass samples the texture that the one before has filled, so the order is fixed.
    this.#drawEffect(this.#effect, layout, frame);
    this.#drawScene(this.#scene, this.#effect, layout);
    this.#drawGlass(this.#scene, layout, frame);
  }

  /** Whether the processor draws, for want of a graphics card. WebKit keeps that to itself, but the time tells. */
  isSlow(): boolean {
    const gl = this.#gl;
    gl.scissor(0, 0, 120, 90); // the same work for every display
    // Draw calls are only queued. Reading a pixel back waits until they are done, so the measured
    // time covers the drawing itself.
    const finish = () => gl.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4));
    const takesLong = () => {
      // Clears away earlier work first, or it would count towards the time.
      finish();
      const start = performance.now();
      // Repeats the program and uniforms bound last, which after `draw` are those of the glass.
      for (let count = 0; count < REPETITIONS; count++) gl.drawArrays(gl.TRIANGLES, 0, 3);
      finish();
      return performance.now() - start > LONGEST_OF_A_CARD;
    };
    // The second measurement runs only if the first was slow, so a fast machine pays for one.
    return takesLong() && takesLong(); // once may be another program's doing
  }

  dispose(): void {
    const gl = this.#gl;
    deleteRenderTarget(gl, this.#effect);
    deleteRenderTarget(gl, this.#scene);
    gl.deleteTexture(this.#background);
    for (const { program } of Object.values(this.#programs)) gl.deleteProgram(program);
    gl.deleteVertexArray(this.#vertexArray);
  }

  #drawEffect(
    target: RenderTarget,
    layout: CapsuleLayout,
    { motion, bands, time, brightness, waveAppearance }: CapsuleFrame,
  ): void {
    const { surface, progress } = motion;
    const { width, height } = target;
    // The resolution is that of the effect's target, not the canvas, and the pointer rests at its
    // middle with the press as its third value.
    const shared = {
      uResolution: [width, height],
      uTime: time,
      uMouse: [width / 2, height / 2, surface.press, 0],
    };
    // Clears even when neither wave nor dots follow; otherwise the scene would pick up the last
    // frame's light.
    this.#begin(target, 0, layout.glassSize);
    this.#gl.enable(this.#gl.BLEND);
    // These two cost the most; what would leave no trace isn't drawn.
    if (surface.waveResolved > 0) {
      // `waveResolved` is above 0 only while the wave's opacity is above one half.
      this.#draw('wave', { ...shared, ...buildWaveUniforms(surface, bands, waveAppearance, brightness) });
    }
    if (surface.dotsAppear > LEAST_LIGHT) {
      this.#draw('dots', { ...shared, ...buildDotsUniforms(surface, progress) });
    }
    // The background and the glass are drawn without blending, so they replace what is there.
    this.#gl.disable(this.#gl.BLEND);
  }

  #drawScene(target: RenderTarget, effect: RenderTarget, layout: CapsuleLayout): void {
    const size = [target.width, target.height];
    this.#begin(target, 1, layout.glassSize);
    this.#draw(
      'background',
      { uResolution: size, uCanvasSize: size, ...this.#backgroundUniforms },
      { uBackground: this.#background },
    );
    // Only now, since the effect has to lie over the background just drawn.
    this.#gl.enable(this.#gl.BLEND);
    this.#draw(
      'effectComposite',
      {
        uResolution: size,
        uEffectOrigin: layout.effectOrigin,
        uEffectSize: layout.effectSize,
        uContainer: layout.containerStrength,
        uContainerBlack: 0.25,
        uContainerFade: 1,
        uContainerGauss: 8,
        uContainerTint: [0.36, 0.04, 0.05],
        uAnger: 0,
      },
      { uEffectTexture: effect.texture },
    );
    this.#gl.disable(this.#gl.BLEND);
  }

  #drawGlass(
    scene: RenderTarget,
    layout: CapsuleLayout,
    { canvas, motion, glassMaterial }: CapsuleFrame,
  ): void {
    const size = [canvas.width, canvas.height];
    // No target means the canvas. It is cleared to transparent, so the page shows around the
    // glass.
    this.#begin(undefined, 0, layout.glassSize);
    this.#draw(
      'glassComposite',
      {
        uResolution: size,
        uCanvasSize: size,
        ...this.#backgroundUniforms,
        ...buildGlassUniforms(layout, canvas.dpr, glassMaterial, motion.surface.presence),
      },
      { uSceneTexture: scene.texture, uBackground: this.#background },
    );
  }

  /** Turns to a target, or to the canvas itself, and empties it. Only what the glass shows will be drawn. */
  #begin(target: RenderTarget | undefined, alpha: number, [width, height]: CapsuleLayout['glassSize']): void {
    const gl = this.#gl;
    const whole = target ?? gl.canvas;
    gl.bindFramebuffer(gl.FRAMEBUFFER, target?.framebuffer ?? null);
    gl.viewport(0, 0, whole.width, whole.height);
    // Clearing obeys the scissor, so it is off until the whole target is empty; otherwise old
    // pixels would stay outside the glass.
    gl.disable(gl.SCISSOR_TEST);
    gl.clearColor(0, 0, 0, alpha);
    gl.clear(gl.COLOR_BUFFER_BIT);
    gl.enable(gl.SCISSOR_TEST);
    // Leaves at least a pixel around the glass. For a glass of 89.6 in a target of 106, it starts
    // at floor(8.2) - 1 = 7 and spans 93, which covers 8.2 to 97.8.
    const left = Math.floor((whole.width - width) / 2) - 1;
    const bottom = Math.floor((whole.height - height) / 2) - 1;
    gl.scissor(left, bottom, Math.ceil(width) + 3, Math.ceil(height) + 3);
  }

  #draw(
    name: keyof typeof fragmentShaders,
    uniforms: Record<string, unknown>,
    textures: Record<string, WebGLTexture> = {},
  ): void {
    const gl = this.#gl;
    const program = this.#programs[name];
    // biome-ignore lint/correctness/useHookAtTopLevel: not one of React's
    gl.useProgram(program.program);
    // The unit is the texture's place in the record. The explicit type marks the number as a
    // sampler's unit.
    Object.entries(textures).forEach(([sampler, texture], unit) => {
      gl.activeTexture(gl.TEXTURE0 + unit);
      gl.bindTexture(gl.TEXTURE_2D, texture);
      setUniform(gl, program, sampler, unit, 'sampler2D');
    });
    // A program keeps its uniforms between draws, so a value left out here would stay as it was in
    // the last frame.
    for (const [uniform, value] of Object.entries(uniforms)) setUniform(gl, program, uniform, value);
    gl.drawArrays(gl.TRIANGLES, 0, 3);
  }
}
