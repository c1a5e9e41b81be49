/*
 * Groups cells into cards: Section is the outer list, and Section.Item a card with an optional
 * header above its cells and a footer below the card. Both texts are drawn by SectionHeader, which
 * looks up their styles by type in one table and leaves the choice between the skins to
 * Typography.
 */
import type { HTMLAttributes } from 'react';
import { mergeClassNames } from './mergeClassNames.ts';
import { Typography } from './Typography.tsx';
import './section.css';

/** A list of cards on the window's ground. */
export function Section({ className, ...others }: HTMLAttributes<HTMLElement>) {
  return <section className={mergeClassNames('section', className)} {...others} />;
}

// This can stand above the function because declarations are hoisted.
Section.Item = SectionItem;

export interface SectionItemProps extends HTMLAttributes<HTMLElement> {
  header?: string;
  description?: string;
}

/** One card of cells. */
export function SectionItem({ header, description, children, ...others }: SectionItemProps) {
  return (
    <section aria-label={header} {...others}>
      <div className="section-card">
        {header && <SectionHeader title={header} />}
        <div className="section-cells">{children}</div>
      </div>
      {description && <SectionHeader type="Footer" title={description} />}
    </section>
  );
}

export interface SectionHeaderProps extends HTMLAttributes<HTMLElement> {
  type?: 'Headline' | 'Footer';
  title: string;
  value?: string;
}

/**
 * `Header` serves a missing `type`. `as const` keeps the strings literal, as the unions of
 * variants and weights demand.
 */
const headerTexts = {
  Headline: {
    title: { apple: { variant: 'title3', weight: 'bold' }, material: { variant: 'title2' } },
    value: {
      apple: { variant: 'title3', weight: 'bold' },
      material: { variant: 'body', weight: 'regular' },
    },
  },
  Footer: {
    title: { apple: { variant: 'footnote' }, material: { variant: 'subheadline2' } },
    value: undefined,
  },
  Header: {
    title: {
      apple: { variant: 'body', weight: 'semibold' },
      material: { variant: 'subheadline1', weight: 'medium' },
    },
    value: { apple: { variant: 'footnote' }, material: { variant: 'subheadline1', weight: 'regular' } },
  },
} as const;

export function SectionHeader({ type, title, value, className, ...others }: SectionHeaderProps) {
  const texts = headerTexts[type ?? 'Header'];
  // A footer has no style for a value, so a `value` given to it is not drawn. Without a type,
  // `data-type` is left off the element.
  return (
    <div className={mergeClassNames('section-header', className)} data-type={type} {...others}>
      <Typography {...texts.title}>{title}</Typography>
      {value && texts.value && <Typography {...texts.value}>{value}</Typography>}
    </div>
  );
}
