import { readFile } from 'node:fs/promises';

export interface Vocabulary {
  /** The text of each token id. */
  pieces: string[];
  blank: number;
}

export async function loadCorvenaVocab(file: string): Promise<Vocabulary> {
  return parseVocabulary(await readFile(file, 'utf8'));
}

/** Each line is a token, a blank or tab, and its id; a token may have blanks inside. */
export function parseVocabulary(text: string): Vocabulary {
  const pieces: string[] = [];
  for (const raw of text.split('\n')) {
    const line = raw.trimEnd();
    if (line === '') continue;
    const [, piece, id] = /^(.*)[ \t](\d+)$/.exec(line) ?? [];
    if (piece === undefined) throw new Error(`bad vocab line: ${JSON.stringify(line)}`);
    pieces[Number(id)] = piece;
  }
  const known = Array.from(pieces, (piece) => piece ?? '');
  const blank = known.indexOf('<blk>');
  return { pieces: known, blank: blank === -1 ? known.length - 1 : blank };
}

/** A piece that begins with ▁ begins a word. */
export function writeOut(tokens: number[], { pieces }: Vocabulary): string {
  const text = tokens.map((token) => pieces[token] ?? '').join('');
  return text.replaceAll('\u2581', ' ').trim();
}
