import type { HTMLAttributes } from 'react';
import { mergeClassNames } from './mergeClassNames.ts';
import './glass.css';

/** A ring of light around its parent. */
export function GlassBorder({ className = '' }: { className?: string }) {
  return <div className={mergeClassNames('glass-layer', 'glass-border', className)} aria-hidden="true" />;
}

/** Makes glass of its parent, or of what it is given to hold. */
export function GlassBackground({
  children,
  className = '',
  style = {},
  ...others
}: HTMLAttributes<HTMLDivElement>) {
  const layers = (
    <>
      <div className="glass-layer glass-backdrop" aria-hidden="true" />
      <div className="glass-layer glass-shadow" aria-hidden="true" />
      <GlassBorder />
    </>
  );
  if (!children) return layers;
  return (
    <div className={mergeClassNames('glass', className)} style={style} {...others}>
      {layers}
      {children}
    </div>
  );
}
