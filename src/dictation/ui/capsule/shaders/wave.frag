// Glowing lines that swing around a centre wave and answer the voice.

uniform vec4 uMouse; // where the capsule is pressed, and how far
uniform float uResolved; // how far the wave has formed; before, it is a small glowing disc
uniform float uLayerOpacity;
uniform float uEffectScale;
uniform vec2 uAnchor;
uniform float uWavePhase;
uniform float uLow;
uniform float uMid;
uniform float uHigh;
uniform float uBrightnessLow;
uniform vec3 uWaveColor0;
uniform vec3 uWaveColor1;
uniform vec3 uWaveColor2;
uniform vec3 uWaveHighlightColor0;
uniform vec3 uWaveHighlightColor1;
uniform vec3 uWaveHighlightColor2;
uniform float uWaveCount;
uniform float uAudioBrightnessResponse;
uniform float uWhiteClip;
uniform float uUnresolvedScale;
uniform float uAmplitude;
uniform float uFreq;
uniform float uAberrationFreq;
uniform float uWaveSpeed;
uniform float uWaveScale;
uniform float uAberration;
uniform float uThickness;
uniform float uIntensity;
uniform float uFalloff;
uniform float uEdgeMask;
uniform float uEdgeMaskInset;
uniform float uBandFill;
uniform float uBandFillThickness;
uniform float uSoftness;
uniform float uLowAmplitude;
uniform float uLowIntensity;
uniform float uMidAberration;
uniform float uMidAberrationAmplitude;
uniform float uMidBandFill;
uniform float uMidSoftness;
uniform float uHighAberration;
uniform float uHighAberrationAmplitude;

const float PHASE_PERIOD = 62.831848;
const float HALF_PI = 1.5707964;
const int MAX_WAVES = 8;

void main() {
  float low = sat(uLow);
  float mid = sat(uMid);
  float high = sat(uHigh);
  float resolved = sat(uResolved);
  float phase = mod(uWavePhase, PHASE_PERIOD) * uWaveSpeed;
  float amplitude = uAmplitude + 0.01 * uLowAmplitude * low + mid * uMidAberrationAmplitude + high * uHighAberrationAmplitude;
  float spread = resolved * (uAberration + mid * uMidAberration + high * uHighAberration);
  float coreRadius = mix(0.1, 0.01 * uThickness, resolved);
  float brightness = sat(uBrightnessLow) * uLowIntensity * uAudioBrightnessResponse;
  float glow = mix(0.1, 0.01 * (brightness + uIntensity), resolved);
  float softening = 0.01 * resolved * max(0.0, mid * uMidSoftness + uSoftness);
  float fill = 0.0001 * (mid * uMidBandFill + uBandFill) * resolved * glow;
  float fillThickness = max(uBandFillThickness, 0.0001);
  float gain = mix(4.0 + 10.0 * mid, 1.0, resolved);
  float tail = (1.0 - resolved) * (14.0 * low + 4.0);
  float pressX = 2.4 * (2.0 * uMouse.x / max(uResolution.x, 1.0) - 1.0);
  float lift = uMouse.z * 0.035 * exp(-pressX * pressX);
  int count = int(clamp(floor(uWaveCount + 0.5), 1.0, float(MAX_WAVES)));

  float aspect = uResolution.x / uResolution.y;
  vec2 point = ((pixel() + 0.5) * 2.0 / uResolution - 1.0) * vec2(aspect, 1.0);
  point = (point - vec2(aspect, 1.0) * (2.0 * uAnchor - 1.0)) / max(uWaveScale * uEffectScale, 0.01);
  float disc = max(length(point) - mix(0.14, uUnresolvedScale, resolved), 0.0);
  float across = point.x / max(aspect, 1.0);
  float envelope = cos(HALF_PI * min(abs(0.9 * across), 1.0));
  envelope *= envelope;
  float center = envelope * resolved * amplitude * sin(uFreq * point.x + phase);

  vec3 baseColors[3] = vec3[3](uWaveColor0, uWaveColor1, uWaveColor2);
  vec3 highlightColors[3] = vec3[3](uWaveHighlightColor0, uWaveHighlightColor1, uWaveHighlightColor2);
  vec3 base = vec3(0.0);
  vec3 highlight = vec3(0.0);
  float baseWeight = 0.0;
  float highlightWeight = 0.0;
  for (int i = 0; i < count; i++) {
    float place = count > 1 ? float(i) / float(count - 1) : 0.5;
    vec3 baseColor = baseColors[i % 3];
    vec3 highlightColor = highlightColors[i % 3];
    float curve = envelope * amplitude * sin(uAberrationFreq * point.x + phase + mix(-spread, spread, place)) + lift;
    float distance = mix(disc, abs(point.y - curve), resolved);
    float fade = 0.02 * distance;
    float line = mix(1.0 / (fade * fade + 1.0), 1.0, resolved) * glow /
      (sqrt(distance * distance + softening * softening) + coreRadius);
    float gap = max(0.0, max(point.y - max(center, curve), min(center, curve) - point.y));
    float energy = gain * (fill / (gap + fillThickness) + line);
    base += baseColor * energy;
    highlight += highlightColor * energy;
    baseWeight += max3(baseColor);
    highlightWeight += max3(highlightColor);
  }
  base /= max(baseWeight, 0.0001);
  highlight /= max(highlightWeight, 0.0001);

  float coreDistance = mix(disc, abs(point.y - center), resolved);
  float coreFade = 0.02 * coreDistance;
  float core = 0.5 * glow * (mix(1.0 / (coreFade * coreFade + 1.0), 1.0, resolved) + tail) / (coreDistance + coreRadius);
  float energy = pow(core + max3(base), 1.5);
  float whiteness = smoothstep(0.35, 0.95, sat(energy));
  // Only the hues are mixed, so that a wave of one colour keeps it in its brightest places.
  vec3 hue = max3(base) < 0.0001 ? uWaveColor0 : base / max3(base);
  vec3 highlightHue = max3(highlight) < 0.0001 ? uWaveHighlightColor0 : highlight / max3(highlight);
  vec3 color = mix(hue, highlightHue, whiteness) * energy;

  float vertical = abs(2.0 * pixel().y / uResolution.y - 1.0);
  float edge = sat((1.0 - sat(uEdgeMaskInset) - vertical) / max(sat(uEdgeMask), 0.0001));
  float mask = edge * edge * (3.0 - 2.0 * edge);
  float side = uFalloff * across;
  color *= mix(1.0, mask * exp(-side * side), resolved) * resolved * sat(uLayerOpacity);

  float peak = max3(color);
  color = mix(peak > 1.0 ? color / peak : color, min(color, 1.0), sat(uWhiteClip));
  outColor = vec4(color, sat(1.15 * max3(color)));
}
