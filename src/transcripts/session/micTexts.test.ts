/*
 * Checks, with a fake clock, how `MicTexts` treats microphone texts that may repeat what the
 * machine played: skipping, holding back, releasing in order and taking back. Each test gets a
 * fresh transcript and instance, and moves the clock by hand to either side of the time limits.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type MicSuppression, MicTexts } from './micTexts.ts';
import type { StoredSegment } from './storedSegment.ts';

const OWN: MicSuppression = { reason: 'weak_match' };
const BLEED: MicSuppression = { reason: 'mixed_signal', hasBleedEvidence: true };
const BOTH: MicSuppression = { reason: 'double_talk' };
/**
 * Enough to be held back, since the machine spoke, but no sign of bleed: unless the machine claims
 * the text, it is released.
 */
const MEANWHILE: MicSuppression = { reason: 'weak_match', systemSpeaking: true };
const SYSTEM = 'Давайте перенесём встречу на четверг.';
const HALF = 'Перенесём встречу на четверг, а я отправлю.';

let segments: StoredSegment[];
let texts: MicTexts;
beforeEach(() => {
  vi.useFakeTimers();
  segments = [];
  texts = new MicTexts(segments);
  // Gets past the 1.5 s warm-up, in which every text counts as risky, so the tests depend on the
  // suppression alone.
  vi.advanceTimersByTime(10_000);
});
afterEach(() => {
  vi.useRealTimers();
});

const said = (
  text: string,
  source: 'mic' | 'system',
  { reason = null, ...rest }: Partial<MicSuppression> = {},
) => ({
  text,
  source,
  timestamp: Date.now(),
  suppressionReason: reason,
  hasBleedEvidence: false,
  likelyRenderBleed: false,
  ...rest,
});

test.each<[string, MicSuppression, string, boolean]>([
  ['repeated in full', BLEED, SYSTEM, true],
  ['repeated in part', BLEED, HALF, false],
  ['repeated in part while both spoke', BOTH, HALF, true],
  ['repeated by the person', OWN, SYSTEM, false],
])('the machine’s text, %s, is a duplicate: %j', (_, suppression, text, isDuplicate) => {
  segments.push(said(SYSTEM, 'system'));
  // 5 s lies within the 6 s window for duplicates; 2 s more make 7 s, and the same text no longer
  // counts as one.
  vi.advanceTimersByTime(5000);
  expect(texts.shouldSkipDuplicateMicSegment(text, Date.now(), suppression)).toBe(isDuplicate);
  vi.advanceTimersByTime(2000); // too long ago
  expect(texts.shouldSkipDuplicateMicSegment(text, Date.now(), suppression)).toBe(false);
});

test('a doubtful text waits 4.5 s: the machine may claim it, and what sounded like it never comes', () => {
  const released: string[] = [];
  for (const [text, suppression] of [
    [SYSTEM, MEANWHILE],
    ['Хорошо, договорились, до завтра.', MEANWHILE],
    ['Алло, меня слышно хорошо?', BLEED],
  ] as const) {
    expect(texts.hasRiskyMicDuplicateProfile(suppression)).toBe(true);
    const commit = () => released.push(text);
    texts.queuePendingMicFinal({ text, timestamp: Date.now(), suppression, commit });
  }
  // At 4 s all three still wait. The machine's text claims the first; at 4.5 s the second is
  // released and the third is dropped for its bleed evidence.
  vi.advanceTimersByTime(4000);
  const claimed = texts.removePendingMicFinalsFor({ text: SYSTEM, timestamp: Date.now() });
  expect(claimed).toMatchObject([{ text: SYSTEM }]);
  expect(released).toEqual([]);
  vi.advanceTimersByTime(500);
  expect(released).toEqual(['Хорошо, договорились, до завтра.']);
});

test('a text that nothing speaks against comes after those that wait, whatever the machine says', () => {
  const released: string[] = [];
  const say = (text: string) => ({ text, timestamp: Date.now(), commit: () => released.push(text) });
  texts.queuePendingMicFinal({ ...say('Один, два, три.'), suppression: MEANWHILE });
  // Without a suppression it can't be claimed, and it takes over the release time of the text
  // before it, so both come out at 4.5 s.
  texts.commitInTurn(say(SYSTEM));
  texts.removePendingMicFinalsFor({ text: SYSTEM, timestamp: Date.now() });
  expect(released).toEqual([]);
  vi.advanceTimersByTime(4500);
  texts.commitInTurn(say('Четыре.'));
  expect(released).toEqual(['Один, два, три.', SYSTEM, 'Четыре.']);
});

test('the machine’s text takes back what the microphone brought just before it, if that was doubtful', () => {
  segments.push(said(SYSTEM, 'mic', BOTH));
  vi.advanceTimersByTime(3000);
  segments.push(said(SYSTEM, 'mic', OWN), said(SYSTEM, 'mic', BOTH), said(HALF, 'mic', BOTH));
  vi.advanceTimersByTime(2000);
  // The first entry is 5 s old, beyond the 4 s limit, and the second is not suspicious, so both
  // stay. The other two are 2 s old and go, newest first.
  const retracted = texts.removeRacingMicEntriesFor({ text: SYSTEM, timestamp: Date.now() });
  expect(retracted.map(({ text }) => text)).toEqual([HALF, SYSTEM]);
  expect(segments.map(({ suppressionReason }) => suppressionReason)).toEqual(['double_talk', 'weak_match']);
});
