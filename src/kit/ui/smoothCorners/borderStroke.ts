/*
 * Draws one border of a box as SVG strokes along its outline. `createBorder` makes the nodes and
 * puts the mask into `defs`, but leaves it to the caller to insert `strokeGroup`.
 * `applyBorderStroke` then adapts the same nodes to each border, outline and size it gets, adding
 * gradients to `defs` or removing them as the colours require. As the nodes are reused, each call
 * must also undo what an earlier style has set.
 */
import { isSeen, type SmoothBorder, type SmoothGradient } from './effects.ts';
import { createSvg, darkenColor, padded, setAttributes, show, urlOf } from './svg.ts';

/** Everything that one border of a box is drawn with; made once, then only changed. */
export interface BorderState {
  defs: SVGDefsElement;
  strokeGroup: SVGGElement;
  strokePath: SVGPathElement;
  /** The other half of a groove or a ridge. */
  grooveOverlay: SVGPathElement;
  /** Of the inner and the outer border only one half of the stroke is seen. */
  strokeMultiplier: 1 | 2;
  dblMask: SVGMaskElement;
  dblRect: SVGRectElement;
  /** What a double border leaves out. */
  dblKnockout: SVGPathElement;
  reachesOutside: boolean;
  /**
   * The ids stay fixed; an element exists just as long as its slot is painted with a gradient.
   */
  gradients: Record<Slot, { id: string; element?: SVGGradientElement }>;
}

type Slot = 'stroke' | 'overlay';
type Place = 'inner' | 'outer' | 'middle';

/**
 * `number` must differ between borders of the same place in one document, as `url(#...)` finds
 * masks and gradients by id.
 */
export function createBorder(defs: SVGDefsElement, place: Place, number: number, limit = {}): BorderState {
  const hidden = { fill: 'none', style: 'display: none', ...limit };
  const [strokePath, grooveOverlay] = [createSvg('path', hidden), createSvg('path', hidden)];
  const dblRect = createSvg('rect', { fill: 'white' });
  const dblKnockout = createSvg('path', { fill: 'none', stroke: 'black' });
  const reachesOutside = place !== 'inner';
  // By default a mask covers the bounding box and a tenth more on each side, the stroke not
  // counted. A border that reaches outside could be cut off there, so its region is set in user
  // space.
  const dblMask = createSvg(
    'mask',
    { id: `sc-dbl-${place}-${number}`, maskUnits: reachesOutside ? 'userSpaceOnUse' : null },
    [dblRect, dblKnockout],
  );
  defs.append(dblMask);
  return {
    defs,
    strokeGroup: createSvg('g', {}, [strokePath, grooveOverlay]),
    strokePath,
    grooveOverlay,
    strokeMultiplier: place === 'middle' ? 1 : 2,
    dblMask,
    dblRect,
    dblKnockout,
    reachesOutside,
    gradients: {
      stroke: { id: `sc-grad-${place}-${number}` },
      overlay: { id: `sc-grad-${place}-ov-${number}` },
    },
  };
}

export function applyBorderStroke(
  border: SmoothBorder | undefined,
  outline: string,
  width: number,
  height: number,
  state: BorderState,
): void {
  const { strokePath, grooveOverlay, strokeGroup, strokeMultiplier } = state;
  const isDrawn = isSeen(border);
  const isCarved = isDrawn && (border.style === 'groove' || border.style === 'ridge');
  show(strokePath, isDrawn);
  show(grooveOverlay, isCarved);
  // Set again below for a double border; otherwise the mask of an earlier one would go on cutting.
  strokeGroup.removeAttribute('mask');
  if (!isDrawn) dropGradient(state, 'stroke');
  if (!isCarved) dropGradient(state, 'overlay');
  if (!isDrawn) return;

  const { color, opacity, style } = border;
  const dark = isCarved ? darken(color) : color;
  setAttributes(strokePath, {
    d: outline,
    stroke: paint(style === 'groove' ? dark : color, 'stroke', state),
    'stroke-width': border.width * strokeMultiplier,
    'stroke-opacity': opacity,
    ...dashes(border),
  });
  // The overlay lies on top along the same outline, half as wide. With a multiplier of 2, a width
  // of 4 gives strokes of 8 and 4, of which 4 and 2 are seen: two bands of 2 pixels.
  if (isCarved) {
    setAttributes(grooveOverlay, {
      d: outline,
      stroke: paint(style === 'groove' ? color : dark, 'overlay', state),
      'stroke-width': (border.width * strokeMultiplier) / 2,
      'stroke-opacity': opacity,
    });
  }
  // Below 3 pixels there is no room for two lines and a gap, so the line stays whole. With a
  // multiplier of 1, a width of 6 loses 2 in the middle and keeps 2 on either side.
  if (style === 'double' && border.width >= 3) {
    const { dblMask, dblRect, dblKnockout, reachesOutside } = state;
    setAttributes(dblKnockout, {
      d: outline,
      'stroke-width': Math.round(border.width / 3) * strokeMultiplier,
    });
    if (reachesOutside) setAttributes(dblMask, padded(border.width, width, height));
    setAttributes(dblRect, reachesOutside ? padded(border.width, width, height) : { width, height });
    strokeGroup.setAttribute('mask', urlOf(dblMask));
  }
}

function dashes({ style, width, dash, gap = width * 2, lineCap }: SmoothBorder) {
  if (style !== 'dashed' && style !== 'dotted') {
    return { 'stroke-dasharray': null, 'stroke-linecap': 'butt' };
  }
  const isDotted = style === 'dotted';
  // Dots are dashes of no length that round caps make visible. A width of 2 gives `0 4` when
  // dotted and `6 4` when dashed.
  const length = dash ?? (isDotted ? 0 : width * 3);
  return {
    'stroke-dasharray': `${Math.max(0, length)} ${Math.max(0, gap)}`,
    'stroke-linecap': lineCap ?? (isDotted ? 'round' : 'butt'),
  };
}

function darken(color: string | SmoothGradient): string | SmoothGradient {
  if (typeof color === 'string') return darkenColor(color);
  return { ...color, stops: color.stops.map((stop) => ({ ...stop, color: darkenColor(stop.color) })) };
}

/** The colour itself, or a reference to its gradient. */
function paint(color: string | SmoothGradient, slot: Slot, state: BorderState): string {
  if (typeof color === 'string') {
    dropGradient(state, slot);
    return color;
  }
  const kind = color.type === 'linear' ? 'linearGradient' : 'radialGradient';
  const gradient = state.gradients[slot];
  // The two kinds are different elements, so a change of kind needs a new one, under the same id.
  // Otherwise the element stays and gets new attributes and stops.
  if (gradient.element?.nodeName !== kind) {
    dropGradient(state, slot);
    gradient.element = createSvg(kind, { id: gradient.id });
    state.defs.append(gradient.element);
  }
  setAttributes(gradient.element, geometry(color));
  gradient.element.replaceChildren(
    ...color.stops.map(({ offset, color, opacity = 1 }) =>
      createSvg('stop', { offset, 'stop-color': color, 'stop-opacity': opacity === 1 ? null : opacity }),
    ),
  );
  return urlOf(gradient.element);
}

function geometry({ type, angle = 0, cx = 0.5, cy = 0.5, r = 0.5 }: SmoothGradient) {
  if (type !== 'linear') return { cx, cy, r };
  // CSS angles start upwards and go clockwise, while SVG's y grows downwards. At 90 the direction
  // is 0 and the line runs from (0, 0.5) to (1, 0.5); at 0 it runs from (0.5, 1) to (0.5, 0).
  const direction = ((90 - angle) * Math.PI) / 180;
  const [x, y] = [Math.cos(direction) / 2, Math.sin(direction) / 2];
  return { x1: 0.5 - x, y1: 0.5 + y, x2: 0.5 + x, y2: 0.5 - y };
}

function dropGradient({ gradients }: BorderState, slot: Slot): void {
  gradients[slot].element?.remove();
  gradients[slot].element = undefined;
}
