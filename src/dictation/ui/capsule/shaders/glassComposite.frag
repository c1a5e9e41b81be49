// A glass panel that shows the scene: it bends it near the rim like a thick lens, and its rim catches two lights.
// Up to three small glass chips may lie on it. Points are in device pixels with y growing downward.

uniform sampler2D uSceneTexture;
uniform vec2 uPanelOrigin;
uniform vec2 uPanelSize;
uniform float uMarginPx;
uniform float uCornerRadius;
uniform float uHeight; // how deep inside the rim the glass is still curved
uniform float uCurvature;
uniform float uRefractAmount;
uniform float uAngle;
uniform float uGradRadialMix;
uniform float uKeyAngle;
uniform float uFillAngle;
uniform float uHlHeight;
uniform float uHlCut;
uniform float uHlNorm;
uniform float uHlAmount;
uniform float uHlCurv;
uniform float uTransparentOutside;
uniform float uPresence;
uniform vec4 uChip0; // centre from the panel's centre, and half size
uniform vec4 uChip1;
uniform vec4 uChip2;
uniform vec3 uChipState;
uniform vec3 uChipHover;
uniform float uChipRefract;
uniform float uChipHeight;
uniform float uChipHlAmount;
uniform float uChipFace;

/** A smooth corner takes this many times its radius along each side. */
const float REACH = 1.528665;
const int CHIPS = 3;
const int LOOKS = 4;
/** How much light the strongest bend takes. Without it a bright rim eats into the outline on a white desktop. */
const float BEND_LOSS = 0.4;

/** Per axis: 0 where the side has room for the whole smooth corner, 1 where it has room for a round one only. */
vec2 roundness(vec2 halfSize, float radius) {
  if (radius < 0.0001) return vec2(0.0);
  return clamp((REACH - halfSize / radius) / (REACH - 1.0), 0.0, 1.0);
}

float shapeDistance(vec2 point, vec2 halfSize, float cornerRadius) {
  vec2 beyond = abs(point) - halfSize;
  float radius = min(cornerRadius, min(halfSize.x, halfSize.y));
  if (radius < 0.5) return length(max(beyond, 0.0)) + min(max(beyond.x, beyond.y), 0.0);

  vec2 isRound = roundness(halfSize, radius);
  float reach = REACH * radius;
  vec2 inner = beyond + mix(reach, radius, max(isRound.x, isRound.y));
  vec2 corner = max(vec2(0.0), beyond / max(reach, 0.0001) + 1.0);
  float away = length(corner);
  float longest = max(corner.x, corner.y);
  float ratio = longest > 0.0 ? sat(min(corner.x, corner.y) / longest) : 0.0;
  float bend = (((-0.926054 * ratio + 3.15601) * ratio - 3.64122) * ratio + 1.26803) * ratio + 0.268531;
  float smoothed = away + 1.0 - 1.0 / (1.0 - ratio * ratio * sat(away) * bend);
  float circular = length(max(vec2(0.0), REACH * corner - (REACH - 1.0))) * 0.654166 + 0.345834;
  vec2 distances = mix(vec2(smoothed), vec2(circular), isRound);
  float side = corner.y > corner.x ? 1.0 : -1.0;
  float weight = sat(0.5 - side + side * ratio);
  return min(max(inner.x, inner.y), 0.0) + reach * (mix(distances.x, distances.y, weight) - 1.0);
}

/** The way out of the shape, turned a little toward the way from its centre. */
vec2 outward(vec2 point, vec2 halfSize, float cornerRadius, float radialShare) {
  float radius = min(cornerRadius, min(halfSize.x, halfSize.y));
  vec2 isRound = roundness(halfSize, radius);
  vec2 beyond = abs(point) - halfSize;
  vec2 inner = max(vec2(0.0), beyond + mix(REACH * radius, radius, max(isRound.x, isRound.y)));
  vec2 direction = beyond.x > beyond.y ? vec2(1.0, 0.0) : vec2(0.0, 1.0);
  if (inner.x + inner.y > 0.00001) direction = normalize(inner);
  vec2 radial = normalize(vec2(point.x, halfSize.x * point.y / max(halfSize.y, 0.001)) + 0.00001);
  return normalize(mix(direction * sign(point), radial, radialShare));
}

/** How strongly the glass bends the light at a distance from its rim. */
float bending(float distance, float height, float curvature) {
  float depth = sat(-distance / max(height, 0.001));
  float plain = depth < 1.0 ? 1.0 - 0.2929 : 1.0;
  return 1.0 - mix(plain, sqrt(max(1.0 - (1.0 - depth) * (1.0 - depth), 0.0)), curvature);
}

float lobe(float depth, float edge, vec2 normal, float lightAngle) {
  if (depth < -5.0) return 0.0;
  float along = sat(depth / max(uHlHeight, 0.001));
  float profile = mix(along < 1.0 ? 1.0 : 0.0, 1.0 - along, uHlCurv);
  float band = sat(depth / edge + 0.5) * sat((uHlHeight - depth) / edge + 0.5) * profile;
  float facing = dot(vec2(cos(lightAngle), sin(lightAngle)), normal);
  float light = band * sat((facing - uHlCut) / max(1.0 - uHlCut, 0.001));
  return light / (1.0 + (1.0 - light) * uHlNorm);
}

float rimLight(float distance, vec2 direction, float edge) {
  float steepness = max(length(direction), 0.0001);
  float depth = -distance / steepness;
  vec2 normal = direction / steepness;
  return lobe(depth, edge, normal, uKeyAngle) + lobe(depth, edge, normal, uFillAngle);
}

float edgeWidth(float distance, vec2 direction) {
  return max(fwidth(-distance / max(length(direction), 0.0001)), 0.0001);
}

vec3 scene(vec2 uv) {
  return texture(uSceneTexture, vec2(uv.x, 1.0 - uv.y)).rgb;
}

/** Where in the scene a pixel of the panel looks. */
vec2 refracted(float distance, vec2 direction) {
  vec2 turned = mat2(cos(uAngle), sin(uAngle), -sin(uAngle), cos(uAngle)) * direction;
  return clamp((pixel() + uRefractAmount * bending(distance, uHeight, uCurvature) * turned) / uCanvasSize, 0.0, 1.0);
}

vec4 glass() {
  vec2 place = (pixel() - uPanelOrigin) / uPanelSize;
  vec2 halfSize = uPanelSize / 2.0 - uMarginPx;
  vec2 point = (place - 0.5) * uPanelSize;
  float distance = shapeDistance(point, halfSize, uCornerRadius);
  vec2 direction = outward(point, halfSize, uCornerRadius, uGradRadialMix);
  float edge = edgeWidth(distance, direction);

  // At the rim the light bends so fast that one look a pixel would leave a dotted line.
  vec3 color = vec3(rimLight(distance, direction, edge) * uHlAmount);
  for (int i = 0; i < LOOKS; i++) {
    float apart = 2.0 * (float(i) + 0.5) / float(LOOKS) - 1.0;
    float kept = 1.0 - BEND_LOSS * bending(distance + apart, uHeight, uCurvature);
    color += kept * scene(refracted(distance + apart, direction)) / float(LOOKS);
  }

  // All pixels take the same way, or the differences between neighbours wouldn't be known.
  vec4 chips[CHIPS] = vec4[CHIPS](uChip0, uChip1, uChip2);
  int chipCount = max3(uChipState) > 0.001 ? CHIPS : 0;
  for (int i = 0; i < chipCount; i++) {
    vec2 chipPoint = point - chips[i].xy;
    float chipRadius = min(chips[i].z, chips[i].w);
    float chipDistance = shapeDistance(chipPoint, chips[i].zw, chipRadius);
    vec2 chipDirection = outward(chipPoint, chips[i].zw, chipRadius, 0.35);
    float chipBending = bending(chipDistance, uChipHeight, 1.0);
    vec2 chipPlace = clamp(refracted(distance, direction) + uChipRefract * chipBending * chipDirection / uCanvasSize, 0.0, 1.0);
    vec3 chipColor = mix(scene(chipPlace), vec3(1.0), uChipFace * (1.0 + 1.5 * uChipHover[i]));
    chipColor += rimLight(chipDistance, chipDirection, edgeWidth(chipDistance, chipDirection)) * uChipHlAmount;
    float isThere = chips[i].z > 0.5 ? uChipState[i] : 0.0;
    color = mix(color, chipColor, (1.0 - smoothstep(-1.0, 1.0, chipDistance)) * isThere);
  }

  bool isOutside = min(place.x, place.y) < 0.0 || max(place.x, place.y) > 1.0;
  return isOutside ? vec4(0.0) : vec4(color, uPresence * (1.0 - smoothstep(-1.0, 1.0, distance)));
}

void main() {
  vec4 panel = glass();
  vec3 color = clamp(panel.rgb, 0.0, 1.25);
  vec4 framed = vec4(mix(backdrop(pixel() / uCanvasSize), color, panel.a), 1.0);
  outColor = mix(framed, vec4(color * panel.a, panel.a), sat(uTransparentOutside));
}
