/*
 * Writes a note or its transcript to a file that the person picks in a save dialog. Each request
 * looks up the note, refuses if there is nothing to export, turns the content into text and passes
 * it to save, which asks for the place and writes. Both run inside answer, so whatever throws on
 * the way is logged and comes back as a refusal.
 */
import { writeFile } from 'node:fs/promises';
import { debugLogger } from '../base/debugLogger.ts';
import type { Handlers } from '../bridge/channels.ts';
import { refuse } from '../bridge/outcome.ts';
import type { ShellDialogs } from '../shell/contract.ts';
import { asPlainText } from './asPlainText.ts';
import type { exportChannels } from './common/exportChannels.ts';
import type { NoteItem } from './common/noteChannels.ts';
import type { DatabaseManager } from './databaseManager.ts';
import { safeFileName } from './noteFiles/noteFile.ts';
import { segmentsOf, speakerNames, type TranscriptFormats } from './transcriptFormats.ts';

const FILTERS = {
  md: { name: 'Markdown', extensions: ['md'] },
  txt: { name: 'Text', extensions: ['txt'] },
  srt: { name: 'SubRip Subtitles', extensions: ['srt'] },
  json: { name: 'JSON', extensions: ['json'] },
};
type Format = keyof typeof FILTERS;

export function exportRequests(
  databaseManager: DatabaseManager,
  formats: TranscriptFormats,
  dialogs: Pick<ShellDialogs, 'saveFile'>,
) {
  const { notes } = databaseManager;

  /** Where the person wants it. */
  const save = async ({ title }: NoteItem, format: Format, offered: Format[], content: string) => {
    const path = await dialogs.saveFile({
      suggestedName: `${safeFileName(title || 'Untitled')}.${format}`,
      filters: offered.map((one) => FILTERS[one]),
    });
    // No path means that the dialog was closed without a choice: no success, but no error to show
    // either.
    if (!path) return { success: false };
    await writeFile(path, content);
    return { success: true };
  };

  return {
    exportNote: (noteId, format) =>
      answer('Error exporting note', async () => {
        const note = notes.getNote(noteId);
        if (!note) return refuse('Note not found');
        // Plain text is made from the note's own content, even when there is an enhanced one.
        // Every other format gives Markdown, where the enhanced content is preferred and an empty
        // one falls back to the original.
        return format === 'txt'
          ? save(note, 'txt', ['md', 'txt'], asPlainText(note.content))
          : save(note, 'md', ['md', 'txt'], note.enhanced_content || note.content);
      }),

    exportTranscript: (noteId, format) =>
      answer('Error exporting transcript', async () => {
        const note = notes.getNote(noteId);
        if (!note) return refuse('Note not found');
        const segments = segmentsOf(note);
        if (!segments.length) return refuse('No transcript available');
        const names = speakerNames(databaseManager, noteId);
        // Functions rather than finished texts, so that only the chosen format is produced.
        const write = {
          txt: () => formats.formatTxt(note, segments, names),
          srt: () => formats.formatSrt(segments, names),
          json: () => formats.formatJson(note, segments, names),
          md: () => formats.formatMd(note, segments, names),
        };
        // Anything unknown is written as txt. Object.hasOwn matters here: with the in operator, a
        // format such as "toString" would pass as known.
        const known = Object.hasOwn(write, format) ? format : 'txt';
        return save(note, known, ['txt', 'srt', 'json', 'md'], write[known]());
      }),
  } satisfies Handlers<typeof exportChannels>;
}

async function answer<T>(failure: string, work: () => Promise<T>): Promise<T | ReturnType<typeof refuse>> {
  try {
    // Without this await a rejected promise would leave the function and skip the catch below.
    return await work();
  } catch (error) {
    // A failed write logs only its code, such as ENOTDIR. An error without a code, such as one
    // from parsing JSON, logs its message. The caller gets the message in both cases.
    const { message, code = message } = error as NodeJS.ErrnoException; // the message may name the file
    debugLogger.error(failure, { error: code }, 'notes');
    return refuse(message);
  }
}
