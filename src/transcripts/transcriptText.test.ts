/*
 * Checks how a text is recognised as a repetition of another, and how neighbouring segments are
 * joined into candidates for that comparison. Each pair runs through the strict and the loose
 * comparison together, so a row shows on which side of both thresholds it falls.
 */
import { expect, test } from 'vitest';
import { buildMergedCandidates, transcriptsLooselyOverlap, transcriptsOverlap } from './transcriptText.ts';

// Shares are counted in letters: in the fourth pair 25 of 35 return, about 0.71, which is enough
// for 0.65 but not for 0.8. The sixth reaches 12 of 19, about 0.63, and fails both.
test.each<[string, string, strict: boolean, loose: boolean]>([
  ['Давайте перенесём встречу на четверг.', 'давайте перенесем встречу на четверг', true, true],
  ['перенесём встречи на четверг', 'Итак, давайте перенесём встречу на четверг, хорошо?', true, true],
  ['Перенесём встречу, а я пока отправлю смету.', 'Давайте перенесём встречу на четверг.', false, false],
  ['Перенесём встречу на четверг, а я отправлю.', 'Давайте перенесём встречу на четверг.', false, true],
  ['четверг на встречу перенесём', 'Давайте перенесём встречу на четверг.', false, false],
  ['Я напишу письмо завтра.', 'Кто напишет письмо клиентам?', false, false],
  [
    'Я тоже так не думаю.',
    'Я не знаю, что они решили, но так мы не успеем, а потом тоже не будет времени, и я так думаю давно.',
    false,
    false,
  ],
  ['Да.', 'да', true, true],
  ['Да.', 'Да, конечно, я всё отправил.', false, false],
  ['会議は木曜日に移動しましょう', '会議は木曜日に移動しましょう。', true, true],
  ['', 'Да.', false, false],
  ['…', '!', false, false],
])('%j after %j repeats it strictly: %s, loosely: %s', (text, candidate, strict, loose) => {
  expect([transcriptsOverlap(text, candidate), transcriptsLooselyOverlap(text, candidate)]).toEqual([
    strict,
    loose,
  ]);
});

test('neighbours are also compared together, with the one that is just being decided', () => {
  // The window reaches back to 3000, so the first segment drops out.
  const candidates = buildMergedCandidates({
    segments: [
      { text: 'long ago', timestamp: 1 },
      { text: 'a', timestamp: 5000 },
      { text: 'b', timestamp: 7000 },
    ],
    timestamp: 9000,
    windowMs: 6000,
    mergeLimit: 2,
    extraSegment: { text: 'c', timestamp: 9000 },
  });
  expect(candidates).toEqual(['a', 'a b', 'b', 'b c', 'c']);
});
