interface SaidText {
  text: string;
  timestamp: number;
}

/** The texts from around a moment, single and as runs of neighbours: two recognitions rarely end in the same places. */
export function buildMergedCandidates({
  segments,
  timestamp,
  windowMs,
  mergeLimit,
  extraSegment,
}: {
  segments: SaidText[];
  timestamp: number;
  windowMs: number;
  mergeLimit: number;
  extraSegment?: SaidText | null;
}): string[] {
  const near = [...segments, ...(extraSegment ? [extraSegment] : [])].filter(
    (segment) => Math.abs(segment.timestamp - timestamp) <= windowMs,
  );
  return near.flatMap((_, start) => {
    const run = near.slice(start, start + mergeLimit).map(({ text }) => text);
    return run.map((_, last) => run.slice(0, last + 1).join(' '));
  });
}

/** Shorter texts, such as "yes", are said by both sides. */
const SHORT_TEXT_WORDS = 3;

/** The text says again what the candidate says, but for a word here and there. */
export const transcriptsOverlap = (text: string, candidate: string): boolean => repeats(text, candidate, 0.8);

/** Most of it does. Less may be an answer: it takes up words of the question. */
export const transcriptsLooselyOverlap = (text: string, candidate: string): boolean =>
  repeats(text, candidate, 0.65);

function repeats(text: string, candidate: string, leastShare: number): boolean {
  const words = wordsOf(text);
  const others = wordsOf(candidate);
  if (words.length < SHORT_TEXT_WORDS) return words.length > 0 && words.join(' ') === others.join(' ');
  const letters = words.join('').length;
  // Only where they stand together: in a long text all short words stand somewhere.
  for (let start = 0; start < others.length; start += words.length) {
    const passage = others.slice(start, start + 2 * words.length);
    if (countSharedLetters(words, passage) / letters >= leastShare) return true;
  }
  return false;
}

/** Made for the first meeting: it takes as long as loading this whole room. */
let segmenter: Intl.Segmenter | undefined;

function wordsOf(text: string): string[] {
  segmenter ??= new Intl.Segmenter('ru', { granularity: 'word' });
  return Array.from(segmenter.segment(text.toLowerCase().replaceAll('ё', 'е')))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment);
}

/** How long the words are that stand in the other text in the same order. */
function countSharedLetters(words: string[], others: string[]): number {
  let counts: number[] = Array(others.length + 1).fill(0);
  for (const word of words) {
    const next = [0];
    for (const [i, other] of others.entries()) {
      next.push(
        isSameWord(word, other)
          ? (counts[i] as number) + word.length
          : Math.max(counts[i + 1] as number, next[i] as number),
      );
    }
    counts = next;
  }
  return counts.at(-1) as number;
}

/** Through a loudspeaker a word often comes out with another ending. */
function isSameWord(a: string, b: string): boolean {
  if (a === b) return true;
  const longer = Math.max(a.length, b.length);
  let shared = 0;
  while (shared < longer && a[shared] === b[shared]) shared++;
  return shared >= 4 && shared / longer >= 0.6;
}
