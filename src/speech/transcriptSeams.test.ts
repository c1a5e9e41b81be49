/*
 * Checks how the texts of two neighbouring chunks are joined, and when a word at the border counts
 * as recognised twice.
 */
import { expect, test } from 'vitest';
import { mergeTranscriptChunk } from './transcriptSeams.ts';

// Columns are the case, the two texts and the expected result. The first three rows drop the
// repeated word; the next seven each break one condition, so both words stay. "Дома", for
// instance, has four letters where five are needed.
test.each([
  ['a word recognised on both sides', 'мы пойдём завтра', 'Завтра утром', 'мы пойдём завтра утром'],
  ['the same with nothing after it', 'мы пойдём завтра', 'Завтра', 'мы пойдём завтра'],
  ['a quotation mark before the first one', 'он сказал «завтра', 'Завтра утром', 'он сказал «завтра утром'],
  ['a sentence that ended', 'мы пойдём завтра.', 'Завтра утром', 'мы пойдём завтра. Завтра утром'],
  ['one that ended in quotes', 'он сказал: «завтра!»', 'Завтра утром', 'он сказал: «завтра!» Завтра утром'],
  ['punctuation after the second', 'мы пойдём завтра', 'Завтра, утром', 'мы пойдём завтра Завтра, утром'],
  ['a short word', 'мы были дома', 'Дома тепло', 'мы были дома Дома тепло'],
  ['a capital on the first', 'едем через Тверь', 'Тверь большая', 'едем через Тверь Тверь большая'],
  ['a small letter on the second', 'очень очень', 'очень хорошо', 'очень очень очень хорошо'],
  ['digits, which have no case', 'в 12345', '12345 раз', 'в 12345 12345 раз'],
  ['an empty side', '', ' Завтра утром ', 'Завтра утром'],
])('joins chunks at %s', (_what, previous, next, joined) => {
  expect(mergeTranscriptChunk(previous, next)).toBe(joined);
});
