import backdrop from './shaders/backdrop.glsl?raw';
import background from './shaders/background.frag?raw';
import common from './shaders/common.glsl?raw';
import dots from './shaders/dots.frag?raw';
import effectComposite from './shaders/effectComposite.frag?raw';
import fullScreen from './shaders/fullScreen.vert?raw';
import glassComposite from './shaders/glassComposite.frag?raw';
import wave from './shaders/wave.frag?raw';

export const vertexShader = fullScreen;

/**
 * GLSL wants a name declared before it is used, so the shared parts lead: common first, then
 * backdrop in the two that include it, and the shader's own text last.
 */
export const fragmentShaders = {
  wave: common + wave,
  dots: common + dots,
  background: common + backdrop + background,
  effectComposite: common + effectComposite,
  glassComposite: common + backdrop + glassComposite,
};
