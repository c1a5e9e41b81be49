/*
 * Renders an element, passes it to the hook that shapes it, and puts a positioned div around it
 * wherever borders or shadows may have to be drawn. The shadow goes one of two ways: with the
 * other effects to the hook, or as CSS on a layer behind the element. On the second way, a shadow
 * that the hook reports is kept as state and rendered in the next pass.
 */
import {
  type ComponentPropsWithoutRef,
  type ElementType,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { type CornerConfig, isUniform, type SmoothCornersConfig } from './corners.ts';
import { asList, type SmoothCornersEffects, type SmoothShadow } from './effects.ts';
import { SmoothCornersSlot } from './SmoothCornersSlot.tsx';
import { parseHexColor } from './svg.ts';
import { useSmoothCorners } from './useSmoothCorners.ts';

export interface SmoothCornersProps extends SmoothCornersEffects, ComponentPropsWithoutRef<'div'> {
  /** What to render; default: a div. */
  as?: ElementType;
  /** Renders the one child itself, with smooth corners. */
  asChild?: boolean;
  children?: ReactNode;
  corners?: SmoothCornersConfig;
  /** Whether the element's own border and shadow are drawn along the outline; by default they are. */
  autoEffects?: boolean;
  /** Draws the drop shadow by CSS, with ordinary corners: quicker where it moves. */
  shadowStrategy?: 'box-shadow' | 'svg';
  ref?: Ref<HTMLElement>;
}

/** A box with smooth corners, and with borders and shadows that follow them. */
export function SmoothCorners({
  as = 'div',
  asChild,
  corners = { radius: 0 },
  innerBorder,
  outerBorder,
  middleBorder,
  innerShadow,
  shadow,
  autoEffects,
  shadowStrategy,
  style,
  ref,
  ...others
}: SmoothCornersProps) {
  const element = useRef<HTMLElement>(null);
  const wrapper = useRef<HTMLDivElement>(null);
  // Computed from the first corners and then kept, so the inline style stays the same when
  // `corners` changes later.
  const [fallbackBorderRadius] = useState(() => toCssBorderRadius(corners));
  const [extractedShadow, setExtractedShadow] = useState<SmoothCornersEffects['shadow']>();
  const usesBoxShadow = shadowStrategy === 'box-shadow';
  // A shadow from the properties wins over a reported one.
  const boxShadow = usesBoxShadow ? (shadow ?? extractedShadow) : undefined;
  const drawn = {
    innerBorder,
    outerBorder,
    middleBorder,
    innerShadow,
    shadow: usesBoxShadow ? undefined : shadow,
  };
  const hasEffects = Object.values(drawn).some(Boolean);
  // If this changes between renders, the box moves into or out of the div and React mounts it
  // anew, losing its state.
  const hasWrapper = (autoEffects ?? true) || hasEffects || boxShadow !== undefined;
  useImperativeHandle(ref, () => element.current as HTMLElement, []);
  useSmoothCorners(element, corners, {
    wrapperRef: hasWrapper ? wrapper : undefined,
    effects: hasEffects ? drawn : undefined,
    autoEffects,
    skipShadowHandle: usesBoxShadow,
    onExtractedShadow: usesBoxShadow ? setExtractedShadow : undefined,
    fallbackBorderRadius: style?.borderRadius === undefined ? fallbackBorderRadius : undefined,
  });

  const Element = asChild ? SmoothCornersSlot : as;
  const box = <Element {...others} style={{ borderRadius: fallbackBorderRadius, ...style }} ref={element} />;
  if (!hasWrapper) return box;
  const cssShadow = boxShadow && formatBoxShadow(boxShadow);
  // Isolation makes a stacking context for the layer's `zIndex: -1`; without it the shadow could
  // slip behind an ancestor's background.
  return (
    <div ref={wrapper} style={{ position: 'relative', isolation: cssShadow ? 'isolate' : undefined }}>
      {cssShadow && (
        <div
          aria-hidden
          data-slot="smooth-corners-box-shadow"
          style={{
            position: 'absolute',
            inset: 0,
            borderRadius: toCssBorderRadius(corners),
            boxShadow: cssShadow,
            pointerEvents: 'none',
            zIndex: -1,
          }}
        />
      )}
      {box}
    </div>
  );
}

/**
 * Shadows with no opacity are dropped, so the text may be empty, and then no layer is rendered.
 */
export function formatBoxShadow(shadows: SmoothShadow | SmoothShadow[]): string {
  return asList(shadows)
    .filter(({ opacity }) => opacity > 0)
    .map(({ offsetX, offsetY, blur, spread, color, opacity }) => {
      const channels = parseHexColor(color);
      const faint = opacity < 1 ? `color-mix(in srgb, ${color} ${opacity * 100}%, transparent)` : color;
      // A hex colour takes the opacity as its alpha. One that can't be parsed, like `red` at 0.5,
      // is mixed as `red 50%` with transparent.
      const paint = channels ? `rgba(${[...channels, opacity].join(',')})` : faint;
      return [...[offsetX, offsetY, blur, spread].map((length) => `${length}px`), paint].join(' ');
    })
    .join(', ');
}

/**
 * CSS goes clockwise from the top left, unlike `CORNERS`. A corner left out counts as 0: `{
 * topLeft: 8 }` gives `8px 0px 0px 0px`.
 */
export function toCssBorderRadius(config: SmoothCornersConfig): string {
  const radius = (corner: number | CornerConfig = 0) =>
    `${typeof corner === 'number' ? corner : corner.radius}px`;
  if (isUniform(config)) return radius(config);
  const { topLeft, topRight, bottomRight, bottomLeft } = config;
  return [topLeft, topRight, bottomRight, bottomLeft].map((corner) => radius(corner)).join(' ');
}
