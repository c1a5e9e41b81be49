/*
 * Pins the exact output of the four formatters, on one small meeting and on single segments made
 * by `said`. The meeting goes through merging, naming and time formatting at once; the two tables
 * then take unusual times and the order of the naming rules case by case. The language is switched
 * for the whole run because some of the speakers' names come from the translations.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { changeLanguage } from '../base/i18nMain.ts';
import type { TranscriptSegment } from './common/transcriptSegment.ts';
import { formatJson, formatMd, formatSrt, formatTxt } from './transcriptFormatter.ts';

beforeAll(() => {
  changeLanguage('ru');
});
afterAll(() => {
  changeLanguage('en');
});

const note = {
  title: 'Планёрка',
  created_at: '2027-01-31 23:30:00',
  participants: JSON.stringify([{ displayName: 'Анна', email: 'a@b.c' }, { email: 'd@e.f' }, {}]),
};
/**
 * `more` is spread last, so a case can pass `source: undefined` and take the default source away.
 */
const said = (
  text: string,
  timestamp: number | undefined,
  more: Partial<TranscriptSegment> = {},
): TranscriptSegment => ({ text, timestamp, source: 'system', ...more });

/**
 * The first three pieces lie 1.5 seconds apart and become one entry at 13, the blank one vanishes,
 * and the two from the microphone stay apart because they carry no label: seven segments give four
 * entries.
 */
const meeting = [
  said('Раз', 10, { speaker: 'speaker_0' }),
  said(' два ', 11.5, { speaker: 'speaker_0' }),
  said('три', 13, { speaker: 'speaker_0' }),
  said('  ', 14),
  said('Да.', 65.25, { source: 'mic' }),
  said('Нет.', 65.5, { source: 'mic' }),
  said('Может быть.', 3670, { speaker: 'speaker_1' }),
];

test('a transcript reads as text, with the local time of its note', () => {
  // Built in the zone and locale of the machine, as the formatter does it, so the expectation
  // holds wherever the test runs.
  const date = new Date(Date.UTC(2027, 0, 31, 23, 30));
  expect(formatTxt(note, meeting, { speaker_1: 'Пётр' })).toBe(
    `Планёрка
${date.toLocaleDateString(undefined, { dateStyle: 'long' })} ${date.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })}
Participants: Анна, d@e.f

${'─'.repeat(34)}

[00:00:13] Speaker 1:
Раз два три

[00:01:05] Вы:
Да.

[00:01:05] Вы:
Нет.

[01:01:10] Пётр:
Может быть.
`,
  );
});

test('as Markdown and JSON', () => {
  // The pattern leaves no place for a line of participants, so a text that isn't JSON has to count
  // as nobody invited.
  expect(formatMd({ ...note, participants: 'nobody' }, meeting.slice(6), {})).toMatch(
    /^# Планёрка\n\n\*\*Date:\*\* .+\n\n---\n\n\*\*Speaker 2\*\* `01:01:10`\nМожет быть.\n$/,
  );
  expect(JSON.parse(formatJson(note, meeting, {}))).toMatchObject({
    metadata: { duration_seconds: 3670, speaker_count: 3, segment_count: 4 },
    speakers: ['Speaker 1', 'Вы', 'Speaker 2'],
    segments: [{ speaker: 'Speaker 1', timestamp: 13, text: 'Раз два три' }, {}, {}, {}],
  });
});

const now = Date.UTC(2027, 0, 31);
// In the third case the clock begins at `now`, the lesser moment: a stands at 4, b at 0, and both
// last until c at 9. In the fourth, 60 seconds had passed before `now`, so b stands at 60 too;
// neither is later than the other, and both end at 63.
test.each<[string, TranscriptSegment[], string[]]>([
  ['the last one stays three seconds', [said('a', 65.25)], ['00:01:05,250 --> 00:01:08,250']],
  ['a full second is carried over', [said('a', 59.9996)], ['00:01:00,000 --> 00:01:03,000']],
  [
    'times of the clock count from the first, beside seconds',
    [said('a', now + 4000), said('b', now), said('c', 9, { speaker: 'speaker_0' })],
    ['00:00:04,000 --> 00:00:09,000', '00:00:00,000 --> 00:00:09,000', '00:00:09,000 --> 00:00:12,000'],
  ],
  [
    'a time of the clock comes after the seconds before it',
    [said('a', 60, { speaker: 'speaker_0' }), said('b', now)],
    ['00:01:00,000 --> 00:01:03,000', '00:01:00,000 --> 00:01:03,000'],
  ],
  ['nothing comes before the beginning', [said('a', -2)], ['00:00:00,000 --> 00:00:03,000']],
])('as subtitles: %s', (_, segments, times) => {
  expect(formatSrt(segments, {}).match(/.+ --> .+/g)).toEqual(times);
});

test.each<[Partial<TranscriptSegment>, string]>([
  [{ speaker: 'speaker_0', speakerName: 'Ivan' }, 'Ivan'],
  [{ speaker: 'speaker_0', speakerName: 'Ivan', speakerIsPlaceholder: true }, 'Анна'],
  [{ speaker: 'you' }, 'You'],
  [{ speaker: 'constructor' }, 'Другие'],
  [{ source: 'mic' }, 'Вы'],
  [{ source: undefined }, 'Unknown Speaker'],
])('%j is called %s', (segment, name) => {
  expect(formatSrt([said('a', 0, segment)], { speaker_0: 'Анна' })).toContain(`\n${name}: a`);
});
