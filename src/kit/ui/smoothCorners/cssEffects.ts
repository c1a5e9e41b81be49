/*
 * Turns an element's computed border and box shadow into effect records, and blanks the originals
 * by inline styles so that they don't show twice. The parsers yield nothing for what they can't
 * read or what would be invisible, and then the original is left alone. `restore` has to run
 * before the same element is read again, as the blanked values would be found otherwise.
 */
import type { SmoothBorder, SmoothCornersEffects, SmoothShadow } from './effects.ts';
import { writeHexColor } from './svg.ts';

export interface ExtractedEffects {
  effects: SmoothCornersEffects;
  /** Gives the element its own border and shadow back. */
  restore: () => void;
}

const sides = ['Top', 'Right', 'Bottom', 'Left'] as const;

/** Takes an element's border and box shadow, which a clip path would cut off, to be drawn along it. */
export function extractCssEffects(element: HTMLElement): ExtractedEffects {
  const { border, boxShadow, paddingTop, paddingRight, paddingBottom, paddingLeft } = element.style;
  // Inline values are what gets overwritten; with them back, the style sheets rule again wherever
  // the element had none.
  const saved = { border, boxShadow, paddingTop, paddingRight, paddingBottom, paddingLeft };
  const style = getComputedStyle(element);
  // The top side stands for all four.
  const innerBorder = parseCssBorder(style.borderTopStyle, style.borderTopWidth, style.borderTopColor);
  const shadows = parseCssBoxShadow(style.boxShadow);
  const isContentBox = style.boxSizing === 'content-box';
  // The style is a living one: all is read before anything changes.
  const paddings = sides.map((side) => {
    // In a content box the border's width moves into the padding: 8 and a border of 1 become 9.
    const width = Number.parseFloat(style[`border${side}Width`]) || 0;
    return (Number.parseFloat(style[`padding${side}`]) || 0) + width;
  });
  if (innerBorder) {
    element.style.border = '0';
    // It keeps its size.
    if (isContentBox)
      for (const [i, side] of sides.entries()) element.style[`padding${side}`] = `${paddings[i]}px`;
  }
  if (shadows.shadow || shadows.innerShadow) element.style.boxShadow = 'none';
  return {
    effects: { ...(innerBorder && { innerBorder }), ...shadows },
    restore: () => void Object.assign(element.style, saved),
  };
}

const ownStyles = ['dashed', 'dotted', 'double', 'groove', 'ridge'] as const;

export function parseCssBorder(style: string, width: string, color: string): SmoothBorder | undefined {
  const paint = parseRgbColor(color);
  const pixels = Number.parseFloat(width);
  // `!(pixels > 0)` also catches NaN, which `pixels <= 0` would let through.
  if (style === 'none' || style === 'hidden' || !(pixels > 0) || !paint || paint.opacity <= 0) return;
  const own = ownStyles.find((name) => name === style);
  return { width: pixels, ...paint, ...(own && { style: own }) };
}

const colorFunction = /(?:rgba?|hsla?|hwb|lab|lch|oklab|oklch|color)\([^)]*\)/;

export function parseCssBoxShadow(text: string): Pick<SmoothCornersEffects, 'shadow' | 'innerShadow'> {
  const [outer, inner]: [SmoothShadow[], SmoothShadow[]] = [[], []];
  // Splits at commas outside parentheses, so `rgba(0, 0, 0, 0.2)` stays in one piece.
  for (const part of text.split(/,(?![^(]*\))/)) {
    const [color] = colorFunction.exec(part) ?? [];
    const paint = color && readPaint(color);
    if (!paint) continue;
    // The colour goes first, or its numbers could pass for lengths. `inset` and empty pieces
    // become NaN and are filtered out.
    const lengths = part
      .replace(color, '')
      .split(/\s+/)
      .map(Number.parseFloat)
      .filter((length) => !Number.isNaN(length));
    const [offsetX, offsetY, blur = 0, spread = 0] = lengths;
    if (offsetX === undefined || offsetY === undefined) continue;
    const list = part.includes('inset') ? inner : outer;
    list.push({ offsetX, offsetY, blur, spread, ...paint });
  }
  return { ...(outer.length && { shadow: outer }), ...(inner.length && { innerShadow: inner }) };
}

/** None for one that can't be seen. */
function readPaint(color: string): { color: string; opacity: number } | undefined {
  // Other notations stay as they are with opacity 1, since their alpha is part of the text; a zero
  // alpha such as `/ 0%)` is recognised.
  const paint = parseRgbColor(color) ?? { color, opacity: /\/\s*0+(\.0+)?%?\s*\)$/.test(color) ? 0 : 1 };
  return paint.opacity > 0 ? paint : undefined;
}

export function parseRgbColor(text: string): { color: string; opacity: number } | undefined {
  const [, red, green, blue, alpha = '1'] =
    /^rgba?\(\s*(\d+)[\s,]+(\d+)[\s,]+(\d+)\s*(?:[,/]\s*([\d.]+)\s*)?\)$/.exec(text) ?? [];
  // A red of 0 passes, being the non-empty string `'0'` here.
  if (!red) return;
  return { color: writeHexColor([red, green, blue].map(Number)), opacity: Number.parseFloat(alpha) };
}
