/*
 * Draws borders and shadows as SVG overlays that are appended to the anchor. Borders and inner
 * shadows share one overlay on top of the element, cut along its outline by a clip path and a
 * mask; drop shadows get another one behind it. Each `update` places the overlay, brings the
 * number of shadow layers in line with the list and lets the layers redraw themselves. Outlines
 * come from a cache per overlay, and shadow layers ask for theirs through a function, so a hidden
 * shadow costs none. `destroy` takes the overlay out of the anchor again.
 */
import { applyBorderStroke, createBorder } from './borderStroke.ts';
import { offsetCorners, type SmoothCornersConfig } from './corners.ts';
import { asList, isSeen, type SmoothCornersEffects, type SmoothShadow } from './effects.ts';
import { createOverlayPositioner, createStyleHold, type Offset } from './overlayPosition.ts';
import { createSmoothPathCache } from './smoothPath.ts';
import { createSvg, nextNumber, padded, setAttributes, show, toSvgColor, urlOf } from './svg.ts';

const ON_TOP = 'position: absolute; left: 0px; top: 0px; pointer-events: none; overflow: visible; z-index: 1';
const BEHIND = 'position:absolute;left:0;top:0;overflow:visible;pointer-events:none;z-index:-1';

const createOverlay = (style: string, children: Element[]) =>
  createSvg('svg', { style, 'aria-hidden': 'true', width: 0, height: 0 }, children);

/** Borders and inner shadows of an element, in an overlay of its anchor. */
export function createEffectsOverlay(anchor: HTMLElement, element = anchor) {
  // Part of the ids, which must differ between overlays because a url reference is looked up in
  // the whole document.
  const number = nextNumber();
  const clipOutline = createSvg('path');
  const clip = createSvg('clipPath', { id: `sc-clip-${number}` }, [clipOutline]);
  // White shows and black hides, so this mask leaves what lies outside the outline.
  const maskRect = createSvg('rect', { fill: 'white' });
  const maskOutline = createSvg('path', { fill: 'black' });
  const outside = createSvg('mask', { id: `sc-mask-${number}`, maskUnits: 'userSpaceOnUse' }, [
    maskRect,
    maskOutline,
  ]);
  const defs = createSvg('defs', {}, [clip, outside]);
  // The inner border is cut off at the outline and the outer one keeps what lies beyond it; the
  // middle one is left uncut.
  const inner = createBorder(defs, 'inner', number, { 'clip-path': urlOf(clip) });
  const outer = createBorder(defs, 'outer', number, { mask: urlOf(outside) });
  const middle = createBorder(defs, 'middle', number);
  const shadows = createSvg('g', { 'clip-path': urlOf(clip) });
  const borders = [inner, outer, middle].map(({ strokeGroup }) => strokeGroup);
  const svg = createOverlay(ON_TOP, [defs, shadows, ...borders]);
  anchor.append(svg);
  const layers: InnerShadow[] = [];
  const getOutline = createSmoothPathCache();
  const position = createOverlayPositioner(anchor, element);

  return {
    update(
      config: SmoothCornersConfig,
      { innerBorder, outerBorder, middleBorder, innerShadow }: SmoothCornersEffects,
      width: number,
      height: number,
      offset?: Offset,
    ) {
      // Without a box the overlay keeps its last drawing.
      if (width <= 0 || height <= 0) return;
      position(svg, width, height, offset);
      svg.setAttribute('viewBox', `0 0 ${width} ${height}`);
      // Has to come before the first outline is asked for, as changed corners empty the cache.
      getOutline.setOptions(config);
      const outline = getOutline(width, height, config, 0);
      for (const path of [clipOutline, maskOutline]) path.setAttribute('d', outline);
      // Nothing is painted beyond a mask's region, so it must extend as far as the outer border is
      // wide.
      const reach = isSeen(outerBorder) ? outerBorder.width : 0;
      for (const part of [outside, maskRect]) setAttributes(part, padded(reach, width, height));
      applyBorderStroke(innerBorder, outline, width, height, inner);
      applyBorderStroke(outerBorder, outline, width, height, outer);
      applyBorderStroke(middleBorder, outline, width, height, middle);

      const list = asList(innerShadow);
      matchCount(layers, list.length, () => createInnerShadow(defs, shadows));
      for (const [i, shadow] of list.entries()) {
        const { spread } = shadow;
        // The hole shrinks by the spread on both sides: a width of 100 with a spread of 10 leaves
        // 80, and never less than 1. A negative spread widens it.
        const cutout = () =>
          getOutline(
            Math.max(1, width - 2 * spread),
            Math.max(1, height - 2 * spread),
            offsetCorners(config, -spread),
            -spread,
          );
        layers[i]?.update(shadow, width, height, cutout);
      }
    },
    destroy: () => svg.remove(),
  };
}

interface Layer {
  remove(): void;
}

/** As many layers as there are shadows. */
function matchCount<L extends Layer>(layers: L[], length: number, create: () => L): void {
  while (layers.length < length) layers.push(create());
  // `splice` cuts off everything from that index on and returns it, which is nothing if there is
  // no surplus.
  for (const surplus of layers.splice(length)) surplus.remove();
}

const createBlur = (id: string, region: Record<string, string>) => {
  const blur = createSvg('feGaussianBlur', { stdDeviation: 0 });
  const filter = createSvg('filter', { id, ...region, 'color-interpolation-filters': 'sRGB' }, [blur]);
  return { blur, filter };
};

type InnerShadow = ReturnType<typeof createInnerShadow>;

/** A blurred sheet with a hole: only what falls into the element is seen. */
function createInnerShadow(defs: SVGDefsElement, group: SVGGElement) {
  const number = nextNumber();
  const maskRect = createSvg('rect', { fill: 'white' });
  const maskCutout = createSvg('path', { fill: 'black' });
  const mask = createSvg('mask', { id: `sc-ishadow-mask-${number}`, maskUnits: 'userSpaceOnUse' }, [
    maskRect,
    maskCutout,
  ]);
  // In shares of the blurred group's own bounding box, which leaves twice its size to spare on
  // each side.
  const region = { x: '-200%', y: '-200%', width: '500%', height: '500%' };
  const { blur, filter } = createBlur(`sc-ishadow-blur-${number}`, region);
  const rect = createSvg('rect', { mask: urlOf(mask) });
  // The mask sits on the rect and the filter on the group around it, so the hole is cut first and
  // then blurred. On a single element SVG applies the filter before the mask, and the edge of the
  // hole would stay sharp.
  const blurGroup = createSvg('g', {}, [rect]);
  defs.append(mask, filter);
  group.append(blurGroup);
  return {
    update(shadow: SmoothShadow, width: number, height: number, cutout: () => string) {
      const { offsetX, offsetY, spread, color, opacity } = shadow;
      show(rect, opacity > 0);
      if (opacity <= 0) return;
      // Keeps the sheet's outer edge so far away that its own blur does not show inside the
      // element. A blur of 10, a largest offset of 4 and a spread of 2 give 30 + 6 = 36.
      const reach = Math.max(Math.abs(offsetX), Math.abs(offsetY)) + Math.abs(spread);
      const sheet = padded(Math.max(shadow.blur * 3, 20) + reach, width, height);
      for (const part of [mask, maskRect]) setAttributes(part, sheet);
      // The shrunken outline starts at its own origin: the spread centres it in the element, and
      // the offset then shifts it.
      setAttributes(maskCutout, {
        d: cutout(),
        transform: `translate(${offsetX + spread},${offsetY + spread})`,
      });
      blur.setAttribute('stdDeviation', `${shadow.blur}`);
      setAttributes(blurGroup, { filter: shadow.blur > 0 ? urlOf(filter) : null });
      setAttributes(rect, { ...sheet, fill: toSvgColor(color), 'fill-opacity': opacity });
    },
    remove() {
      for (const part of [mask, filter, blurGroup]) part.remove();
    },
  };
}

/** The overlays lie behind their elements, but not behind the anchor's own background. */
const isolate = createStyleHold('isolation', 'isolate');

/** Drop shadows of an element, behind it. */
export function createShadowOverlay(anchor: HTMLElement, element: HTMLElement) {
  const defs = createSvg('defs');
  const svg = createOverlay(BEHIND, [defs]);
  anchor.append(svg);
  // Counted per anchor: the isolation stays until the last shadow overlay there has let go of it.
  const release = isolate(anchor);
  const layers: DropShadow[] = [];
  const getOutline = createSmoothPathCache();
  const position = createOverlayPositioner(anchor, element);

  return {
    update(
      config: SmoothCornersConfig,
      shadows: SmoothShadow | SmoothShadow[],
      width: number,
      height: number,
      offset?: Offset,
    ) {
      const list = asList(shadows);
      const isDrawn = width > 0 && height > 0 && list.some(({ opacity }) => opacity > 0);
      show(svg, isDrawn);
      if (!isDrawn) return;
      position(svg, width, height, offset);
      matchCount(layers, list.length, () => createDropShadow(defs, svg));
      getOutline.setOptions(config);
      const drawn = list.map((shadow, i) => {
        // A spread of 5 makes a width of 100 into 110. A negative one can leave nothing, and the
        // layer then hides itself.
        const [boxWidth, boxHeight] = [width + 2 * shadow.spread, height + 2 * shadow.spread];
        const outline = () =>
          getOutline(boxWidth, boxHeight, offsetCorners(config, shadow.spread), shadow.spread);
        // Later paths are painted over earlier ones, so of three shadows the first goes to the
        // last layer and the third to the first.
        return layers.at(-1 - i)?.update(shadow, boxWidth, boxHeight, outline); // the first one on top
      });
      // The check above looked at opacity alone; negative spreads may still have left no layer to
      // see.
      show(svg, drawn.includes(true));
    },
    destroy() {
      svg.remove();
      release();
    },
  };
}

type DropShadow = ReturnType<typeof createDropShadow>;

function createDropShadow(defs: SVGDefsElement, svg: SVGSVGElement) {
  const { blur, filter } = createBlur(`sc-shadow-${nextNumber()}`, { filterUnits: 'userSpaceOnUse' });
  const path = createSvg('path');
  defs.append(filter);
  svg.append(path);
  return {
    /** Tells whether there is anything to see. */
    update(shadow: SmoothShadow, width: number, height: number, outline: () => string): boolean {
      const { offsetX, offsetY, spread, color, opacity } = shadow;
      const isDrawn = opacity > 0 && width > 0 && height > 0;
      show(path, isDrawn);
      if (!isDrawn) return false;
      setAttributes(path, {
        d: outline(),
        transform: `translate(${offsetX - spread},${offsetY - spread})`,
        fill: toSvgColor(color),
        'fill-opacity': opacity,
        filter: shadow.blur > 0 ? urlOf(filter) : null,
      });
      // The filter paints nothing outside its region, and three deviations hold nearly all of a
      // blur. A blur of 10 with a spread of 2 gives 33. The region moves along with the path's
      // translation.
      const reach = Math.ceil(3 * shadow.blur + Math.abs(spread) + 1);
      setAttributes(filter, padded(reach, width, height));
      blur.setAttribute('stdDeviation', `${shadow.blur}`);
      return true;
    },
    remove() {
      for (const part of [filter, path]) part.remove();
    },
  };
}
