/*
 * Renders text with the component of the current skin, and badges on top of that. Typography
 * merges the shared props with those of the skin; TextBadge goes through it and turns its colours
 * into a class and CSS variables for the style sheet.
 */
import type { CSSProperties } from 'react';
import { AppleText, type AppleTextProps } from './AppleText.tsx';
import { MaterialText, type TextProps } from './MaterialText.tsx';
import { mergeClassNames } from './mergeClassNames.ts';
import { useSkin } from './useSkin.ts';
import './badge.css';

export interface TypographyProps extends TextProps {
  /** What differs in one skin; it wins over what both share. */
  apple?: AppleTextProps;
  material?: TextProps;
}

export function Typography({ apple, material, ...common }: TypographyProps) {
  const { isApple } = useSkin();
  // The merge is shallow: a `style` or `className` given for the skin replaces the shared one
  // whole.
  return isApple ? <AppleText {...common} {...apple} /> : <MaterialText {...common} {...material} />;
}

export interface TextBadgeProps extends Omit<TypographyProps, 'variant'> {
  /** Its colours; its size comes from `apple` and `material`. */
  variant?: 'filled' | 'tinted' | 'gray' | 'media' | 'outlined';
  circled?: boolean;
  squared?: boolean;
}

export function TextBadge({
  variant = 'filled',
  circled = false,
  squared = false,
  style = {},
  className,
  ...text
}: TextBadgeProps) {
  return (
    <Typography
      {...text}
      className={mergeClassNames('badge', `badge-${variant}`, className)}
      data-circled={circled || undefined}
      data-squared={squared || undefined}
      style={badgeStyle(variant, style)}
    />
  );
}

Typography.Badge = TextBadge;

function badgeStyle(variant: TextBadgeProps['variant'], style: CSSProperties): CSSProperties {
  if (variant !== 'filled' && variant !== 'tinted') return style;
  // Only a tinted badge takes its background from the text colour: with red text on white, tinted
  // gets red and filled gets white.
  const own = variant === 'tinted' ? style.color : undefined;
  const background = own ?? style.background ?? style.backgroundColor ?? 'var(--tg-theme-button-color)';
  // The cast is needed because CSSProperties has no custom properties.
  return {
    ...style,
    '--badge-background': background,
    ...(style.color && { '--badge-text-color': style.color }),
  } as CSSProperties;
}
