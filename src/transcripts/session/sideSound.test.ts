import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readSamples } from '../../speech/wavReader.ts';
import { LoudspeakerEcho } from './loudspeakerEcho.ts';
import { MeetingEchoLeakDetector, type MicAnalysis } from './meetingEchoLeakDetector.ts';
import { type Piece, SideSound } from './sideSound.ts';

const CHUNK_MS = 50;

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'] }));
afterEach(() => void vi.useRealTimers());

/** A buzz whose peaks have this height. */
const buzz = (ms: number, height: number, hertz = 150): Int16Array =>
  Int16Array.from(
    { length: ms * 24 },
    (_, i) => Math.sin((i * 2 * Math.PI * hertz) / 24_000) * height * 32_767,
  );
const bytes = ({ buffer }: Int16Array) => Buffer.from(buffer);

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
  for (const [ms, loudness] of [
    [1000, 0.3],
    [200, 0],
    [2400, 0.3],
    [200, 0],
    [1200, 0.3],
  ] as const) {
    for (let at = 0; at < ms; at += CHUNK_MS) side.add(bytes(buzz(CHUNK_MS, loudness)));
  }
  const first = side.take(false);
  expect(first).toMatchObject({ start: 0, end: expect.closeTo(3.7, 1) });
  expect(side.take(true)).toMatchObject({ start: first?.end, end: 5 });
  expect(side.take(true)).toBeUndefined();
});

test.each([
  ['of loudspeakers', 0.1],
  ['of loud loudspeakers', 0.5],
  ['of headphones', 0],
])('%s only what the person says is left', (_, share) => {
  const detector = new MeetingEchoLeakDetector();
  const echo = new LoudspeakerEcho();
  const side = new SideSound();
  const played = [...Array(40).fill(0.2), ...Array(40).fill(0), ...Array(20).fill(0.3), 0, 0];
  const own = [...Array(60).fill(0), ...Array(20).fill(0.3), ...Array(12).fill(0), ...Array(10).fill(0.4)];
  for (const [i, loudness] of own.entries()) {
    vi.advanceTimersByTime(CHUNK_MS);
    const system = bytes(buzz(CHUNK_MS, played[i]));
    detector.recordSystemChunk(system);
    echo.recordPlayed(system);
    const heard = buzz(CHUNK_MS, share * (played[i - 2] ?? 0));
    const voice = buzz(CHUNK_MS, loudness, 240);
    const mic = bytes(heard.map((sample, at) => sample + (voice[at] as number)));
    const analysis = detector.analyzeMicChunk(mic) as MicAnalysis;
    echo.recordHeard(analysis);
    side.add(mic, () => echo.explains(analysis));
  }
  const piece = side.take(true) as Piece;
  expect(draw(piece)).toMatch(/^\.{60}#{20}\.\.[.#]{3}\.\.[.#]{5}#{10}$/); // right beside a word an echo may stay
  expect(piece.voiceSeconds).toBeCloseTo(1.5);
});
