import type { ElementType, HTMLAttributes } from 'react';
import './text.css';

export type TextVariant =
  | 'title1'
  | 'title2'
  | 'title3'
  | 'body'
  | 'callout'
  | 'subheadline1'
  | 'subheadline2'
  | 'footnote'
  | 'caption1'
  | 'caption2';

export type TextWeight = 'regular' | 'medium' | 'semibold' | 'bold';

export interface TextProps extends HTMLAttributes<HTMLElement> {
  /** What to render; default: a div. */
  as?: ElementType;
  variant?: TextVariant;
  weight?: TextWeight;
  rounded?: boolean;
  caps?: boolean;
  [data: `data-${string}`]: unknown;
}

/** The style sheet finds its size and weight by the attributes, under the page's skin. */
export function MaterialText({ as: Element = 'div', variant, weight, rounded, caps, ...others }: TextProps) {
  return (
    <Element
      variant={variant}
      weight={weight}
      data-rounded={rounded || undefined}
      data-caps={caps || undefined}
      {...others}
    />
  );
}
