/** A chunk border may cut a word so that both sides recognise it whole; shorter words repeat by themselves. */
const SHORTEST_DUPLICATE = 5;

const SENTENCE_END = /[.!?…]["'”’»\p{Pe}\p{Pf}]*$/u;
const NO_PUNCTUATION_AROUND = /^[\p{L}\p{N}](.*[\p{L}\p{N}])?$/u;

interface TranscriptWord {
  raw: string;
  /** In lower case, without the punctuation around it. */
  normalized: string;
  /** The place in the text just after it. */
  end: number;
}

export const getTranscriptWords = (text: string): TranscriptWord[] =>
  Array.from(text.matchAll(/\S+/g), ({ 0: raw, index }) => ({
    raw,
    normalized: raw.toLocaleLowerCase('ru').replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, ''),
    end: index + raw.length,
  }));

function firstLetterCase(word: string): 'lower' | 'upper' | undefined {
  const letter = word.match(/\p{L}/u)?.[0] ?? '';
  const lower = letter.toLocaleLowerCase('ru');
  if (lower === letter.toLocaleUpperCase('ru')) return undefined;
  return letter === lower ? 'lower' : 'upper';
}

/**
 * 1 when the next text begins with the word that the previous one ended with, recognised twice: capitalised
 * as the start of a chunk always is, though no sentence ended.
 */
export function findDuplicateSeamWordCount(previousText: string, nextText: string): 0 | 1 {
  const previous = getTranscriptWords(previousText).at(-1);
  const next = getTranscriptWords(nextText)[0];
  const isDuplicate =
    previous !== undefined &&
    next !== undefined &&
    previous.normalized === next.normalized &&
    previous.normalized.length >= SHORTEST_DUPLICATE &&
    !SENTENCE_END.test(previous.raw) &&
    NO_PUNCTUATION_AROUND.test(next.raw) &&
    firstLetterCase(previous.raw) === 'lower' &&
    firstLetterCase(next.raw) === 'upper';
  return isDuplicate ? 1 : 0;
}

export function mergeTranscriptChunk(previousText: string, nextText: string): string {
  const previous = previousText.trim();
  const next = nextText.trim();
  if (!previous || !next) return previous || next;
  const doubled = findDuplicateSeamWordCount(previous, next) ? getTranscriptWords(next)[0]?.end : 0;
  return `${previous} ${next.slice(doubled).trimStart()}`.trimEnd();
}
