/*
 * Checks where `SideSound` cuts a side's sound into pieces, and whether together with
 * `LoudspeakerEcho` it silences the loudspeakers' echo and keeps the person. Synthetic buzzes are
 * fed in chunks of 50 ms; for the echo, the microphone also gets a later, quieter copy of what was
 * played.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readSamples } from '../../speech/wavReader.ts';
import { LoudspeakerEcho } from './loudspeakerEcho.ts';
import { type Piece, SideSound } from './sideSound.ts';

const CHUNK_MS = 50;

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** A buzz whose peaks have this height. */
const buzz = (ms: number, height: number): Buffer =>
  Buffer.from(
    Int16Array.from({ length: ms * 24 }, (_, i) => Math.sin((i * 2 * Math.PI) / 160) * height * 32_767)
      .buffer,
  );

/** Where the sound of a piece is, in chunks, as `#` and `.`. */
function draw({ pcm }: Piece): string {
  const samples = readSamples(pcm);
  const length = CHUNK_MS * 16;
  return Array.from({ length: samples.length / length }, (_, i) =>
    samples.subarray(i * length, (i + 1) * length).some((sample) => Math.abs(sample) > 0.005) ? '#' : '.',
  ).join('');
}

test('a piece ends in the quietest moment of its last two seconds, and the next one begins there', () => {
  const side = new SideSound();
  // The last two seconds run from 3 s to 5 s, so the pause at 1 s is out of reach and the one from
  // 3.6 s to 3.8 s is found; its middle is 3.7 s.
  for (const [ms, loudness] of [
    [1000, 0.3],
    [200, 0],
    [2400, 0.3],
    [200, 0],
    [1200, 0.3],
  ] as const) {
    for (let at = 0; at < ms; at += CHUNK_MS) side.add(buzz(CHUNK_MS, loudness));
  }
  const first = side.take(false);
  expect(first).toMatchObject({ start: 0, end: expect.closeTo(3.7, 1) });
  expect(side.take(true)).toMatchObject({ start: first?.end, end: 5 });
  expect(side.take(true)).toBeUndefined();
});

/** How loud somebody is while they speak, chunk by chunk. */
const speech = (chunks: number) =>
  Array.from({ length: chunks }, (_, i) => [0.1, 0.3, 0.2, 0.3, 0.1, 0.2, 0.2][(i * i) % 7] as number);
const silence = (chunks: number): number[] => Array(chunks).fill(0);

test.each([
  ['loudspeakers', 0.1, 1],
  ['loud loudspeakers', 0.5, 1],
  ['headphones', 0, 1],
  ['a busy machine, on which sound comes in bursts', 0.1, 3],
])('with %s, only what the person says is left', (_, share, burst) => {
  const echo = new LoudspeakerEcho();
  const side = new SideSound();
  // Both lists have 132 chunks. The person speaks in chunks 102 to 121, counted from 0, and starts
  // just as the echo of the second speech does.
  const played = [...speech(80), ...silence(20), ...speech(30), ...silence(2)];
  const own = [...silence(102), ...Array(20).fill(0.4), ...silence(10)];
  const waiting: number[] = [];
  for (const [i, loudness] of own.entries()) {
    vi.advanceTimersByTime(CHUNK_MS);
    echo.recordPlayed(buzz(CHUNK_MS, played[i] as number));
    waiting.push(loudness + share * (played[i - 2] ?? 0));
    // With a burst of 3 the microphone's chunks wait and arrive three at once, while the played
    // ones are recorded one by one. 132 divides by 3, so none is left over.
    if ((i + 1) % burst) continue;
    for (const height of waiting.splice(0)) {
      const mic = buzz(CHUNK_MS, height);
      const heardAt = echo.recordHeard(mic);
      // The root mean square of a sine is its peak divided by √2. The question is asked later, in
      // `take`, so `heardAt` is kept for it.
      side.add(mic, () => echo.explains(height / Math.SQRT2, heardAt));
    }
  }
  const piece = side.take(true) as Piece;
  expect(draw(piece)).toMatch(/^\.{97}[.#]{5}#{20}[.#]{5}\.{5}$/); // right beside a word an echo may stay
  expect(piece.voiceSeconds).toBeCloseTo(1);
});

test('who begins and ends together with the loudspeakers is no echo of them', () => {
  const echo = new LoudspeakerEcho();
  for (const played of Array(10)
    .fill([...silence(50), ...speech(8)])
    .flat()) {
    vi.advanceTimersByTime(CHUNK_MS);
    echo.recordPlayed(buzz(CHUNK_MS, played));
    // The microphone hears its sound in the same chunk as it is played, without the two chunks of
    // delay given to the echo above.
    const heardAt = echo.recordHeard(buzz(CHUNK_MS, played && 0.2));
    expect(echo.explains(0.1, heardAt)).toBe(false);
  }
});
