export type Point = readonly [x: number, y: number];

/** Relative SVG commands: a cubic curve's three points, or an arc of a circle, clockwise. */
export type Command = readonly [Point, Point, Point] | { radius: number; to: Point };

/** Which way an outline turns: by the corner it passes, clockwise. */
export type CornerCode = 'TR' | 'BR' | 'BL' | 'TL';

const turned: Record<CornerCode, (point: Point) => Point> = {
  TR: (point) => point,
  BR: ([x, y]) => [-y, x],
  BL: ([x, y]) => [-x, -y],
  TL: ([x, y]) => [y, -x],
};

/** With four decimals. */
export const fixed = (length: number) => length.toFixed(4).replace(/^-(0\.0000)$/, '$1');

const writePoint = (point: Point) => point.map(fixed).join(' ');

/** Writes commands that were made for the top right corner, where x runs on and y down, for any. */
export function writeCommands(commands: readonly Command[], corner: CornerCode = 'TR'): string {
  const write = (point: Point) => writePoint(turned[corner](point));
  return commands
    .map((command) => {
      if (!('to' in command)) return `c ${command.map(write).join(' ')}`;
      const radius = fixed(command.radius);
      return `a ${radius} ${radius} 0 0 1 ${write(command.to)}`;
    })
    .join(' ');
}
