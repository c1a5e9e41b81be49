/*
 * Draws a title as an `h1` and, if there is a description that isn't empty, a paragraph below it,
 * leaving the look of both in each skin to Typography.
 */
import { mergeClassNames } from './mergeClassNames.ts';
import { Typography } from './Typography.tsx';
import './headline.css';

export interface HeadlineProps {
  title: string;
  description?: string;
  className?: string;
}

/** What a view is about, at its top. */
export function Headline({ title, description, className }: HeadlineProps) {
  return (
    <div className={mergeClassNames('headline', className)}>
      <Typography as="h1" variant="title1" weight="bold">
        {title}
      </Typography>
      {description && (
        <Typography as="p" variant="body" weight="regular">
          {description}
        </Typography>
      )}
    </div>
  );
}
