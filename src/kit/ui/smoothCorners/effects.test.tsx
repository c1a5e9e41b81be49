// @vitest-environment happy-dom
import { cleanup, fireEvent, render } from '@testing-library/react';
import { Fragment } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { applyBorderStroke, createBorder } from './borderStroke.ts';
import { parseCssBorder, parseCssBoxShadow } from './cssEffects.ts';
import type { SmoothBorder, SmoothShadow } from './effects.ts';
import { createEffectsOverlay, createShadowOverlay } from './overlays.ts';
import { formatBoxShadow, SmoothCorners, toCssBorderRadius } from './SmoothCorners.tsx';
import { createSvg, darkenColor, toSvgColor } from './svg.ts';

// Some nodes are appended to the body by hand, and `cleanup` removes just what `render` has
// mounted.
afterEach(() => {
  cleanup();
  document.body.replaceChildren();
});

const shadow: SmoothShadow = { offsetX: 0, offsetY: 4, blur: 12, spread: 0, color: '#000', opacity: 0.2 };

// The first three yield nothing: there is no colour, an alpha of 0, or a zero alpha in a notation
// that is otherwise kept as text. The last one checks that commas inside a colour don't split it,
// that a missing blur and spread become 0, and that `inset` sorts a shadow into the other list.
it.each<[text: string, found: object]>([
  ['none', {}],
  ['rgba(0, 0, 0, 0) 0px 1px 2px 0px', {}],
  ['oklch(0.5 0.1 20 / 0%) 0px 1px 2px 0px', {}],
  ['rgba(0, 0, 0, 0.2) 0px 4px 12px 0px', { shadow: [{ ...shadow, color: '#000000' }] }],
  [
    'rgb(255, 0, 0) 1px 2px, oklch(0.5 0.1 20) 0px 0px 8px 2px inset',
    {
      shadow: [{ offsetX: 1, offsetY: 2, blur: 0, spread: 0, color: '#ff0000', opacity: 1 }],
      innerShadow: [{ offsetX: 0, offsetY: 0, blur: 8, spread: 2, color: 'oklch(0.5 0.1 20)', opacity: 1 }],
    },
  ],
])('the box shadow %s', (text, found) => {
  expect(parseCssBoxShadow(text)).toEqual(found);
});

// A solid border comes back without a `style`, a dashed one with it. The last two give undefined,
// one for its style and one for its invisible colour.
it.each([
  ['solid', '1px', 'rgb(0, 0, 0)', { width: 1, color: '#000000', opacity: 1 }],
  ['dashed', '2.5px', 'rgba(0, 0, 0, 0.5)', { width: 2.5, color: '#000000', opacity: 0.5, style: 'dashed' }],
  ['none', '1px', 'rgb(0, 0, 0)', undefined],
  ['solid', '1px', 'rgba(0, 0, 0, 0)', undefined],
])('the border %s %s %s', (style, width, color, border) => {
  expect(parseCssBorder(style, width, color)).toEqual(border);
});

// A middle border has a multiplier of 1, so the stroke widths equal the border's. At width 2 a
// double border is too thin to split; at 6 its knockout is 2 wide. Groove and ridge differ in
// which of the two paths gets the darkened colour.
it.each<[Partial<SmoothBorder>, stroke: object, overlay: object | undefined, knockout: string | null]>([
  [{ width: 2, style: 'dashed' }, { 'stroke-dasharray': '6 4', 'stroke-linecap': 'butt' }, undefined, null],
  [{ width: 2, style: 'dotted' }, { 'stroke-dasharray': '0 4', 'stroke-linecap': 'round' }, undefined, null],
  [{ width: 2, style: 'double' }, { 'stroke-width': '2' }, undefined, null],
  [{ width: 6, style: 'double' }, { 'stroke-width': '6' }, undefined, '2'],
  [{ style: 'groove', color: '#000' }, { stroke: '#4c4c4c' }, { stroke: '#000' }, null],
  [{ style: 'ridge', color: '#336699' }, { stroke: '#336699' }, { stroke: '#224466' }, null],
  [{ opacity: 0 }, { style: 'display: none;' }, undefined, null],
])('a border with %j', (border, stroke, overlay, knockout) => {
  // Each case starts from a new state, so a knockout without a width was never touched.
  const state = createBorder(createSvg('defs'), 'middle', 1);
  applyBorderStroke({ width: 4, opacity: 1, color: '#fff', ...border }, 'M 0 0', 100, 40, state);
  // Reads just the attributes that the case names, so the others may change freely.
  const read = (element: Element, like: object) =>
    Object.fromEntries(Object.keys(like).map((name) => [name, element.getAttribute(name)]));
  expect(read(state.strokePath, stroke)).toEqual(stroke);
  if (overlay) expect(read(state.grooveOverlay, overlay)).toEqual(overlay);
  else expect(state.grooveOverlay.style.display).toBe('none');
  expect(state.dblKnockout.getAttribute('stroke-width')).toBe(knockout);
});

// The four numbers are x1, y1, x2 and y2 in units of the box, with y downwards: 90 runs from left
// to right, 0 from the bottom to the top.
it.each([
  [90, [0, 0.5, 1, 0.5]],
  [0, [0.5, 1, 0.5, 0]],
])('a gradient at %i degrees, until a plain colour takes its place', (angle, expected) => {
  const defs = createSvg('defs');
  const state = createBorder(defs, 'inner', 1);
  // Each call works on the same state, which is what lets the second colour replace the first.
  const draw = (color: SmoothBorder['color']) =>
    applyBorderStroke({ width: 1, opacity: 1, color }, '', 9, 9, state);
  draw({ type: 'linear', angle, stops: [{ offset: 0, color: 'red' }] });
  const gradient = defs.querySelector('linearGradient') as Element;
  const ends = ['x1', 'y1', 'x2', 'y2'].map((name) => Number(gradient.getAttribute(name)));
  // Sine and cosine leave tiny rounding errors, so exact equality would fail.
  for (const [i, end] of ends.entries()) expect(end).toBeCloseTo(expected[i] as number);
  expect(state.strokePath.getAttribute('stroke')).toBe(`url(#${gradient.id})`);
  draw('red');
  expect(defs.querySelector('linearGradient')).toBeNull();
});

// First the inner shadows are drawn from a list and from a single record; then two drop shadows
// share one anchor.
it('shadows come and go with what their list says', () => {
  const anchor = document.body.appendChild(document.createElement('div'));
  // A value that differs from the one set later, so that its return can be seen at the end.
  anchor.style.isolation = 'auto';
  const corners = { radius: 8 };
  const effects = createEffectsOverlay(anchor);
  // Three shadows and then one: the filters left over from the longer list have to go.
  for (const innerShadow of [[shadow, shadow, shadow], shadow]) {
    effects.update(corners, { innerShadow }, 100, 40);
  }
  expect(anchor.querySelectorAll('filter')).toHaveLength(1);
  effects.destroy();

  const overlays = [createShadowOverlay(anchor, anchor), createShadowOverlay(anchor, anchor)];
  const svg = anchor.querySelector('svg') as SVGSVGElement;
  // A spread of -5 takes 10 off both the width and the height of an 8 by 8 box, so there is
  // nothing left to show.
  overlays[0]?.update(corners, { ...shadow, spread: -5 }, 8, 8);
  expect(svg.style.display).toBe('none');
  overlays[0]?.update(corners, shadow, 8, 8);
  expect(svg.style.display).toBe('');
  overlays[0]?.destroy();
  // The second overlay still needs the isolation, so the first mustn't take it away; the old value
  // returns with the last one.
  expect(anchor.style.isolation).toBe('isolate');
  overlays[1]?.destroy();
  expect([anchor.style.isolation, anchor.childElementCount]).toEqual(['auto', 0]);
});

// Black can't get darker, so a lighter grey is expected for it. Hex digits are read without their
// `#` too, and `rgba(...)` passes through unchanged. Of the two shadows in a list, the one with
// opacity 0 leaves no trace, not even a comma.
it.each([
  [toSvgColor, '#fff', 'rgb(255,255,255)'],
  [toSvgColor, '336699', 'rgb(51,102,153)'],
  [toSvgColor, 'rgba(0, 0, 0, 0.5)', 'rgba(0, 0, 0, 0.5)'],
  [darkenColor, '#000', '#4c4c4c'],
  [formatBoxShadow, shadow, '0px 4px 12px 0px rgba(0,0,0,0.2)'],
  [
    formatBoxShadow,
    [
      { ...shadow, color: 'red', opacity: 0.5 },
      { ...shadow, opacity: 0 },
    ],
    '0px 4px 12px 0px color-mix(in srgb, red 50%, transparent)',
  ],
  [toCssBorderRadius, { topLeft: 8 }, '8px 0px 0px 0px'],
  [toCssBorderRadius, { radius: 12 }, '12px'],
])('%o of %j is %s', (format, value, text) => {
  expect((format as (value: unknown) => string)(value)).toBe(text);
});

// With `asChild` and without effects there is no wrapper, so the container's first child is the
// button itself.
it('an element is clipped as long as it is shown, and its child can be the element', () => {
  const calls: string[] = [];
  const ref = vi.fn();
  const style = { width: '100px', height: '40px', boxSizing: 'border-box' } as const;
  const box = (radius: number) => (
    <SmoothCorners
      asChild
      autoEffects={false}
      corners={{ radius }}
      className="outer"
      style={style}
      onClick={() => void calls.push('outer')}
    >
      <button
        type="button"
        className="inner"
        ref={ref}
        onClick={(event) => {
          calls.push('inner');
          // Holds from the second render on, so the first click reaches both handlers and the
          // second stops at the inner one.
          if (radius === 0) event.preventDefault();
        }}
      />
    </SmoothCorners>
  );
  const { container, rerender } = render(box(20));
  const button = container.firstElementChild as HTMLElement;
  // The slot's class name comes before the child's.
  expect([button.className, button.dataset.state]).toEqual(['outer inner', 'ready']);
  expect(ref).toHaveBeenCalledWith(button);
  expect(button.style.clipPath).toMatch(/^path\("M 33\.0000 0 L/);
  fireEvent.click(button);
  rerender(box(0));
  expect(button.style.clipPath).toBe('path("M 0 0 H 100 V 40 H 0 Z")');
  fireEvent.click(button);
  expect(calls).toEqual(['inner', 'outer', 'inner']);
  // The button has left the document, but the variable still holds it, which shows that unmounting
  // clears the clip path.
  rerender(<i />);
  expect(button.style.clipPath).toBe('');
});

// No child and two children fail the count, text fails the check for an element, and a fragment is
// an element but can't take the properties.
it.each([
  [[], 'received none.'],
  [[<i key="1" />, <i key="2" />], 'received 2.'],
  ['text', 'received a string.'],
  [<Fragment key="1" />, 'fragment'],
])('%s is no child to give smooth corners to', (children, message) => {
  // React also reports errors thrown while rendering to the console, which would clutter the
  // output of a passing test.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(() => render(<SmoothCorners asChild>{children}</SmoothCorners>)).toThrow(message);
  vi.restoreAllMocks();
});
