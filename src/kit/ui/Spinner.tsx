import type { SVGProps } from 'react';
import './spinner.css';

interface SpinnerProps extends SVGProps<SVGSVGElement> {
  /** Fills the height there is, and stands in its middle. */
  centered?: boolean;
  size?: number;
}

/** From the top on, clockwise. */
const rayOpacities = [1, 0.5, 0.5, 0.5, 0.5, 0.6, 0.65, 0.82];

/** Both skins are drawn; the style sheet shows the one that the page has. */
export function Spinner({ centered, className = '', size, ...others }: SpinnerProps) {
  const drawing = (
    // biome-ignore lint/a11y/noSvgWithoutTitle: named by the caller, or hidden
    <svg
      viewBox="0 0 28 28"
      className={`spinner ${className}`}
      style={size ? { width: size, height: size } : undefined}
      role="img"
      aria-hidden={!others['aria-label']}
      {...others}
    >
      <g className="spinner-rays">
        {rayOpacities.map((opacity, index) => (
          <path
            // biome-ignore lint/suspicious/noArrayIndexKey: the rays never change
            key={index}
            d="M14 4v5.818"
            opacity={opacity}
            transform={`rotate(${index * 45} 14 14)`}
          />
        ))}
      </g>
      <path className="spinner-arc" d="M14 3.5A10.5 10.5 0 1 0 23.997 17.21" />
    </svg>
  );
  return centered ? <div className="spinner-centered">{drawing}</div> : drawing;
}
