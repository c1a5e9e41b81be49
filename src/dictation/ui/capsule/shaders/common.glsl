#version 300 es
precision highp float;

// Begins every fragment shader. Points are in pixels of the target, with y growing downward.

uniform vec2 uResolution;

out vec4 outColor;

vec2 pixel() {
  return vec2(gl_FragCoord.x, uResolution.y - gl_FragCoord.y);
}

float sat(float x) {
  return clamp(x, 0.0, 1.0);
}

float max3(vec3 color) {
  return max(color.r, max(color.g, color.b));
}
