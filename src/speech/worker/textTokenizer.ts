const TEXT_EMBED_MAX_TOKENS = 256;

export type TokenizeText = (text: string) => number[];

/**
 * Turns texts into token ids. Stored embeddings were made with exactly these rules: letters outside ASCII
 * stand alone, underscores only separate, and where no piece is known one letter is given up.
 */
export function buildTextTokenizer(vocab: Record<string, number>): TokenizeText {
  const ids = new Map(Object.entries(vocab));
  const cls = ids.get('[CLS]') ?? 101;
  const sep = ids.get('[SEP]') ?? 102;
  const unknown = ids.get('[UNK]') ?? 100;
  // Without this limit a word of a megabyte, as pasted data has them, would take for ever.
  const longest = ids.keys().reduce((length, piece) => Math.max(length, piece.length), 0);

  function longestPiece(word: string, start: number): { id: number; end: number } {
    const prefix = start === 0 ? '' : '##';
    for (let end = Math.min(word.length, start + longest); end > start; end--) {
      const id = ids.get(prefix + word.slice(start, end));
      if (id !== undefined) return { id, end };
    }
    return { id: unknown, end: start + 1 };
  }

  return (text) => {
    const tokens = [cls];
    for (const [word] of text.toLowerCase().matchAll(/[a-z0-9]+|[^\sa-z0-9_]/g)) {
      for (let start = 0; start < word.length; ) {
        if (tokens.length === TEXT_EMBED_MAX_TOKENS - 1) return [...tokens, sep];
        const { id, end } = longestPiece(word, start);
        tokens.push(id);
        start = end;
      }
    }
    return [...tokens, sep];
  };
}
