/** The left edge and the top of every bar of a spoken sound. */
const bars = [
  [8.5, 17],
  [13.5, 12.5],
  [18.5, 9],
  [23.5, 13.5],
  [28.5, 17],
] as const;

/** The mark of the speech model: a voice, cut out of a disc. */
export function CorvenaAvatar() {
  const cutOut = bars.map(
    ([x, top]) => `M${x} ${top + 1.5}a1.5 1.5 0 0 1 3 0v${37 - 2 * top}a1.5 1.5 0 0 1-3 0z`,
  );
  return (
    <svg width={40} height={40} viewBox="0 0 40 40" fill="currentColor" aria-hidden="true">
      <path fillRule="evenodd" d={`M20 0a20 20 0 1 0 0 40 20 20 0 0 0 0-40z${cutOut.join('')}`} />
    </svg>
  );
}
