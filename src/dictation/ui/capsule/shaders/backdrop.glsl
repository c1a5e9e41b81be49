uniform vec2 uCanvasSize;
uniform vec2 uTextureSize;
uniform float uBackgroundReady;
uniform sampler2D uBackground;

/** What lies behind the capsule: a picture that fills the canvas, or a dark room. */
vec3 backdrop(vec2 uv) {
  vec2 fitted = uTextureSize * max(uCanvasSize.x / uTextureSize.x, uCanvasSize.y / uTextureSize.y);
  vec2 place = clamp((uv * uCanvasSize + (fitted - uCanvasSize) / 2.0) / fitted, 0.0, 1.0);
  float vignette = 1.0 - smoothstep(0.12, 0.95, distance(uv, vec2(0.5)));
  vec3 room = vec3(0.015, 0.018, 0.022) * (1.0 - uv.y) + vec3(0.02, 0.035, 0.055) * vignette;
  return mix(room, texture(uBackground, place).rgb, clamp(uBackgroundReady, 0.0, 1.0));
}
