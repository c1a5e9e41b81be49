/*
 * Sets text with an optional arrow before it and an optional chevron after it. Both glyphs are
 * picked by the text's own variant and weight, and each loads behind its own boundary.
 */
import { type ComponentType, Suspense } from 'react';
import { getArrowIcon, getChevronIcon } from './glyphs.tsx';
import { MaterialText, type TextProps } from './MaterialText.tsx';

export interface AppleTextProps extends TextProps {
  /** Points to what a tap opens. */
  chevron?: boolean;
  arrow?: { direction: 'up' | 'down' };
}

export function AppleText({ chevron, arrow, children, ...text }: AppleTextProps) {
  // Stays falsy when no chevron is asked for, which leaves out both the glyph and its mark on the
  // text.
  const Chevron = chevron && getChevronIcon(text.variant, text.weight);
  const Arrow = arrow && getArrowIcon(arrow.direction, text.variant, text.weight);
  return (
    <MaterialText {...text} data-has-chevron={Boolean(Chevron)} data-has-arrow={Boolean(Arrow)}>
      {Arrow && <Late Glyph={Arrow} className="arrow-icon" />}
      {children}
      {Chevron && <Late Glyph={Chevron} className="chevron-icon" />}
    </MaterialText>
  );
}

/** The text doesn't wait for it. */
function Late({ Glyph, className }: { Glyph: ComponentType<{ className: string }>; className: string }) {
  // Without a fallback nothing stands in the glyph's place until it is ready.
  return (
    <Suspense>
      <Glyph className={className} />
    </Suspense>
  );
}
