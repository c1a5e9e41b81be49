/** No line breaks: lines stay apart. */
const BLANKS = '[ \\t]*';
const DASH = `${BLANKS}[-–—]${BLANKS}`;
const ELLIPSIS = `${BLANKS}(?:\\.${BLANKS}\\.${BLANKS}\\.|…)`;

/** A sound ends here: no word goes on, not even behind a dash, as in "э-экономика". */
const HESITATION_BOUNDARY = `(?![\\p{L}\\p{N}]|${DASH}[\\p{L}\\p{N}])`;
const hesitation = (sound: string) => new RegExp(`(?<![\\p{L}\\p{N}])${sound}${HESITATION_BOUNDARY}`, 'gu');

const HESITATION_E_PATTERN = hesitation(
  `[эЭ]+(?:${DASH}[эЭ]+|${ELLIPSIS}(?:${BLANKS}[эЭ]+)?)*(?:(?<=[.…])${BLANKS})?`,
);
/** Without a dash it is a conjunction. */
const HESITATION_A_PATTERN = hesitation(`[аА]+(?:${DASH}[аА]+)+(?:${ELLIPSIS})?`);

/** The marks and blanks that a removed sound leaves behind, in this order. */
const repairs: [found: RegExp, replacement: string][] = [
  [/[,;:][ \t]*([.!?])/g, '$1'],
  [/([.!?])[ \t]*[,;:]/g, '$1'],
  [/([.!?])(?:[ \t]+[.!?])+/g, '$1'],
  [/[ \t]+(?=[,.;:!?…])/g, ''],
  [/([,;:])(?:[ \t]*[,;:])+/g, '$1'],
  [/^[ \t]*[,.;:!?…]+[ \t]*/gm, ''],
  [/[ \t]*[,;:]+[ \t]*$/gm, ''],
  [/[ \t]{2,}/g, ' '],
  [/[ \t]+\n/g, '\n'],
  [/\n[ \t]+/g, '\n'],
];

/** Takes out the sounds that people make while they think. A text without any stays as it is. */
export function stripHesitationEs(text: string): string {
  const given = text.trim();
  const stripped = given.replace(HESITATION_E_PATTERN, '').replace(HESITATION_A_PATTERN, '');
  if (stripped === given) return given;
  return repairs.reduce((text, [found, replacement]) => text.replace(found, replacement), stripped).trim();
}

/** A dictation is often a part of a sentence, or a line in a chat. */
export const stripSingleTerminalPeriod = (text: string): string => text.trim().replace(/(?<!\.)\.$/, '');

/** The text to insert for what the speech engine wrote. */
export const normalizeTranscriptionText = (text: string): string =>
  stripSingleTerminalPeriod(stripHesitationEs(text));
