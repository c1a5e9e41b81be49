// A turning ring of six pulsing pairs of dots, melted into one glowing shape with a faint rainbow along its edge.

uniform float uTime;
uniform vec4 uMouse; // where the capsule is pressed, and how far
uniform float uEffectScale;
uniform vec2 uAnchor;
uniform float uRotation;
uniform float uRingRadius;
uniform float uDotRadius;
uniform float uPairOffset;
uniform float uPairSmoothness;
uniform float uSmoothness;
uniform float uProgress0;
uniform float uProgress1;
uniform float uProgress2;
uniform float uProgress3;
uniform float uProgress4;
uniform float uProgress5;
uniform float uAppear;
uniform float uGather;
uniform float uCharge;
uniform float uFlash;
uniform float uScaleDuration;
uniform float uScaleStagger;
uniform float uScaleMin;
uniform float uScaleMax;
uniform float uGlowIntensity;
uniform float uFalloffPower;
uniform float uGlowFadeStart;
uniform float uGlowFadeEnd;
uniform float uDotsAberration;
uniform float uCenterCore;
uniform float uDotsScale;

const float TURN_PERIOD = 62.831848;
const float SIXTH_OF_TURN = 1.0471976;
const int DOTS = 6;
const int SPECTRUM = 12;

struct Dot {
  vec2 direction;
  vec2 first;
  vec2 second;
  float radius;
};

Dot dots[DOTS];

float smoothMin(float a, float b, float width) {
  float nearest = min(a, b);
  if (width <= 0.0001) return nearest;
  float overlap = max(width - abs(a - b), 0.0) / width;
  return nearest - width / 4.0 * overlap * overlap;
}

/** The curve that starts and ends slowly, with control points (0.42, 0) and (0.58, 1). */
float easeInOut(float x) {
  float s = sat(x);
  for (int i = 0; i < 8; i++) {
    float rest = 1.0 - s;
    float slope = 1.26 * rest * rest + 0.96 * s * rest + 1.26 * s * s;
    if (abs(slope) < 0.000001) break;
    float error = (1.26 * s * rest * rest + 1.74 * s * s * rest + s * s * s - x) / slope;
    s = sat(s - error);
    if (abs(error) < 0.00001) break;
  }
  return s * s * (3.0 - 2.0 * s);
}

/** Distance to the melted shape, each dot seen from a point shifted along the dot's own direction. */
float field(vec2 point, float shift) {
  float nearest = 1e9;
  for (int i = 0; i < DOTS; i++) {
    vec2 place = point + shift * dots[i].direction;
    float pair = smoothMin(distance(place, dots[i].first), distance(place, dots[i].second), uPairSmoothness);
    nearest = smoothMin(nearest, pair - dots[i].radius, uSmoothness);
  }
  return nearest;
}

float glow(float distance) {
  float outside = max(distance, 0.0);
  float fade = sat((outside - uGlowFadeStart) / max(uGlowFadeEnd - uGlowFadeStart, 0.0001));
  return sat(uGlowIntensity / pow(outside + 0.0001, uFalloffPower)) * (1.0 - fade * fade * (3.0 - 2.0 * fade));
}

void main() {
  float unit = min(uResolution.x, uResolution.y) / 2.0;
  vec2 point = (pixel() + 0.5 - uResolution / 2.0) / unit - vec2(uResolution.x / unit, 2.0) * (uAnchor - 0.5);
  point /= max(uDotsScale * uEffectScale, 0.001);

  float progress[DOTS] = float[DOTS](uProgress0, uProgress1, uProgress2, uProgress3, uProgress4, uProgress5);
  float turn = mod(uTime, TURN_PERIOD) * uRotation;
  float appear = sat(uAppear);
  for (int i = 0; i < DOTS; i++) {
    float angle = float(i) * SIXTH_OF_TURN + turn;
    vec2 direction = vec2(cos(angle), sin(angle));
    vec2 across = vec2(-direction.y, direction.x);
    float pulse = 1.0 - abs(2.0 * fract((float(i) * uScaleStagger + uTime) / max(uScaleDuration, 0.001)) - 1.0);
    float size = mix(mix(uScaleMin, uScaleMax, easeInOut(pulse)), 0.45, uGather) * (1.0 - 0.18 * sat(uCharge));
    vec2 center = mix(appear * uRingRadius * (1.0 - 2.0 * progress[i]), 0.008, uGather) * direction;
    vec2 apart = appear * uPairOffset * size * (1.0 - uGather) * across;
    dots[i] = Dot(direction, center - apart, center + apart, size * uDotRadius);
  }

  // The colours lie so near each other that the shape changes evenly from the first to the last.
  float first = field(point, 0.0);
  float last = field(point, -uDotsAberration);
  vec3 color = vec3(0.0);
  vec3 weight = vec3(0.0);
  for (int i = 0; i < SPECTRUM; i++) {
    float place = float(i) * 4.0 / float(SPECTRUM - 1); // red, yellow, green, cyan, blue
    vec3 hue = clamp(vec3(abs(place - 3.0) - 1.0, 2.0 - abs(place - 2.0), 2.0 - abs(place - 4.0)), 0.0, 1.0);
    color += hue * glow(mix(first, last, float(i) / float(SPECTRUM - 1)));
    weight += hue;
  }
  color = color / max(weight, 0.0001) + glow(first) * uCenterCore;

  float pressDistance = length(uMouse.xy / max(uResolution, 1.0) - 0.5);
  float boost = 1.0 + 0.35 * uMouse.z + 0.2 * uMouse.w + 0.05 * smoothstep(0.0, 0.16, 1.0 - pressDistance);
  color *= appear * boost * mix(1.0, 0.85, sat(uGather)) * (1.0 + 0.35 * sat(uCharge) + 1.2 * uFlash);
  color /= max(max3(color), 1.0);
  outColor = vec4(color, sat(max3(color)));
}
