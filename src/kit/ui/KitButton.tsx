import * as m from 'motion/react-m';
import type { ComponentProps } from 'react';
import { GlassBorder } from './Glass.tsx';
import { mergeClassNames } from './mergeClassNames.ts';
import { Typography } from './Typography.tsx';
import { useSkin } from './useSkin.ts';
import './kitButton.css';

export interface KitButtonProps extends Omit<ComponentProps<typeof m.div>, 'children'> {
  variant: 'filled' | 'tinted' | 'plain' | 'gray' | 'disabled';
  label: string;
  /** A light runs over it now and then; only when it is filled. */
  isShine?: boolean;
  /** As wide as there is room. */
  isFill?: boolean;
}

/** No native button: the caller gives it its role, its place in the tab order and its keys. */
export function KitButton({
  variant,
  label,
  isShine = false,
  isFill = false,
  className,
  ...others
}: KitButtonProps) {
  const { isApple } = useSkin();
  const isFilled = variant === 'filled';
  return (
    <m.div
      className={mergeClassNames('kit-button', `kit-button-${variant}`, className)}
      data-fill={isFill || undefined}
      data-shine={(isShine && isFilled) || undefined}
      // It would make anything a stop of the keyboard.
      whileTap={isApple && variant !== 'disabled' ? { scale: 1.02 } : undefined}
      {...others}
    >
      {isFilled && <GlassBorder />}
      <Typography
        apple={{ variant: 'body', weight: 'medium' }}
        material={{ variant: 'subheadline1', weight: 'medium' }}
      >
        {label}
      </Typography>
    </m.div>
  );
}
