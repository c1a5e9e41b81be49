/**
 * What people write, as the full-text index understands it: every word must occur, the last one may go on, and AND,
 * OR and NOT in capitals have their meaning. Nothing else has one. Empty when there is no word.
 */
export function asQuery(text: string): string {
  const words = text.replace(/[^\p{L}\p{M}\p{N}_]+/gu, ' ').trim();
  return words && `${words}*`;
}

/** The same words, none of them with a meaning. */
export const asWords = (query: string): string => query.replace(/[^ *]+/g, '"$&"');
