import type { Display, Point } from './contract.ts';

/** The display that holds the point, or else the one whose edge is nearest to it. */
export function displayNearest(displays: Display[], { x, y }: Point): Display {
  const distance = ({ bounds }: Display) =>
    Math.hypot(
      Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width - 1)),
      Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height - 1)),
    );
  return displays.reduce((best, display) => (distance(display) < distance(best) ? display : best));
}
