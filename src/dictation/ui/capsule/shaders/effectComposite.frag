// Lays the wave and the dots over a dark container, so that they glow on any background.

uniform vec2 uEffectOrigin;
uniform vec2 uEffectSize;
uniform float uContainer;
uniform float uContainerBlack;
uniform float uContainerFade;
uniform float uContainerGauss;
uniform vec3 uContainerTint;
uniform float uAnger;
uniform sampler2D uEffectTexture;

void main() {
  vec2 place = (pixel() - uEffectOrigin) / uEffectSize;
  if (min(place.x, place.y) <= 0.0 || max(place.x, place.y) >= 1.0) discard;
  vec4 effect = texture(uEffectTexture, vec2(place.x, 1.0 - place.y));

  float depth = clamp((place.y - uContainerBlack) / max(uContainerFade, 0.001), 0.0, 1.0);
  float fade = exp(-uContainerGauss * depth * depth);
  float side = smoothstep(0.0, 0.14, min(place.x, 1.0 - place.x));
  float alpha = clamp(uContainer, 0.0, 1.0) * fade * side * (1.0 - effect.a);
  vec3 container = uContainerTint * clamp(uAnger, 0.0, 1.0) * fade;
  outColor = vec4(effect.rgb + container * alpha, effect.a + alpha);
}
