import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRepeat, RepeatedKey } from './repeatedKey.ts';

const repeat = { delay: 500, interval: 30 };

test.each([
  ['pressed', 503, true],
  ['pressed', 300, false],
  ['pressed', 600, false],
  ['pressed', 31, true], // it was held before anybody listened
  ['repeating', 300, true], // by a busy machine
  ['up', 503, false],
  ['up', 61, true], // the last one, told late
] as const)('a key that was %s %i ms ago is only repeated: %s', (kind, gap, expected) => {
  expect(isRepeat(kind, gap, repeat)).toBe(expected);
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A key that is told of at these times. While whoever tells is busy, the news wait. An answer takes a millisecond. */
async function tellOf(times: number[], busy = { from: 0, to: 0 }) {
  const told: string[] = [];
  const start = performance.now();
  const tell = (what: string) => void told.push(`${what} at ${performance.now() - start}`);
  const newsOf = (at: number) => (at >= busy.from && at < busy.to ? busy.to : at);
  const catchUp = async () => {
    const now = performance.now() - start;
    await new Promise<void>((resolve) => setTimeout(resolve, newsOf(now) - now));
  };
  const key = new RepeatedKey({
    repeat,
    press: () => tell('press'),
    release: (wasRepeated) => tell(wasRepeated ? 'release' : 'release of a touch'),
    catchUp,
  });
  for (const at of times) setTimeout(() => key.tell(at), newsOf(at));
  await vi.advanceTimersByTimeAsync(10_000);
  return told;
}

/** Held from then on, for so many repeats. */
const hold = (from: number, repeats: number) => [
  from,
  ...Array.from({ length: repeats }, (_, i) => from + 500 + 30 * i),
];

test.each([
  ['a tap', hold(0, 0), ['press at 0', 'release of a touch at 561']],
  ['a long press', hold(0, 51), ['press at 0', 'release at 2091']],
  ['two quick taps', [0, 250], ['press at 0', 'press at 250', 'release of a touch at 811']],
  [
    'two long presses',
    [...hold(0, 11), ...hold(1000, 11)],
    ['press at 0', 'release at 891', 'press at 1000', 'release at 1891'],
  ],
])('%s', async (_, times, expected) => {
  expect(await tellOf(times)).toEqual(expected);
});

test('a key that is held isn’t taken for released while nothing is told', async () => {
  expect(await tellOf(hold(0, 51), { from: 700, to: 1600 })).toEqual(['press at 0', 'release at 2091']);
});
