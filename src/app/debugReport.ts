/*
 * Builds the text of a debug report from log files and dictation rows. Reading and wording are
 * kept apart: readLogFileTail hands back a failure as data, and formatLogClipboardSection puts it
 * into words later, so a log that can't be read still gets its place in the report. Dictations go
 * through previewDebugText, which bounds their texts before they are printed.
 */
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { TranscriptionItem } from '../storage/common/transcriptionChannels.ts';

const MAX_LOG_COPY_BYTES_PER_FILE = 102_400;
export const DEBUG_TRANSCRIPTION_LIMIT = 10;
const DEBUG_TRANSCRIPTION_PREVIEW_CHARS = 300;

type LogSection = { path: string } & (
  | { error: string }
  | { size: number; truncated: boolean; content: string }
);

/** Nothing for a file that isn't there. */
export async function readLogFileTail(path: string): Promise<LogSection | undefined> {
  try {
    const file = await stat(path);
    if (!file.isFile()) return { path, error: 'not a file' };
    // With 102_401 bytes the start is 1 and the inclusive end 102_400, so exactly 102_400 bytes
    // are read. The end stays at the size seen here, however much is appended meanwhile. An empty
    // file would give an end of -1, which the stream refuses, so it isn't opened.
    const start = Math.max(0, file.size - MAX_LOG_COPY_BYTES_PER_FILE);
    // Somebody may be writing on.
    const tail = file.size ? await buffer(createReadStream(path, { start, end: file.size - 1 })) : '';
    return { path, size: file.size, truncated: start > 0, content: tail.toString() };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    // A file that vanishes between stat and the read also ends here as ENOENT and counts as
    // absent.
    return code === 'ENOENT' ? undefined : { path, error: message };
  }
}

/** The one that was written to last. */
export async function findLatestDebugLog(folder: string): Promise<string | undefined> {
  const names = await readdir(folder).catch(() => []);
  // Each stat catches its own failure, so one log deleted after the listing doesn't spoil the
  // search.
  const logs = await Promise.all(
    names
      .filter((name) => /^debug-.*\.log$/.test(name))
      .map((name) => join(folder, name))
      .map(async (path) => ({ path, file: await stat(path).catch(() => undefined) })),
  );
  return logs
    .filter(({ file }) => file?.isFile())
    .sort((a, b) => Number(b.file?.mtimeMs) - Number(a.file?.mtimeMs))[0]?.path;
}

export function formatLogClipboardSection(section: LogSection): string {
  const lines = [`===== ${section.path} =====`];
  if ('error' in section) return [...lines, `Unable to read log file: ${section.error}`].join('\n');
  if (section.truncated)
    lines.push(`Showing last ${MAX_LOG_COPY_BYTES_PER_FILE} bytes of ${section.size} bytes.`);
  return [...lines, section.content || '(empty log file)'].join('\n');
}

export function previewDebugText(text: unknown): string {
  // Null and undefined become an empty text, not the words "null" or "undefined".
  const line = String(text || '')
    .replace(/\s+/g, ' ')
    .trim();
  if (line.length <= DEBUG_TRANSCRIPTION_PREVIEW_CHARS) return line;
  return `${line.slice(0, DEBUG_TRANSCRIPTION_PREVIEW_CHARS)}...`;
}

export function formatDebugTranscription(dictation: TranscriptionItem): string {
  const { id, status, provider, model, error_code, error_message, audio_duration_ms } = dictation;
  const [text, rawText] = [previewDebugText(dictation.text), previewDebugText(dictation.raw_text)];
  const lines = [
    `#${id} ${dictation.timestamp || dictation.created_at || '(no timestamp)'}`,
    `status=${status || 'unknown'} provider=${provider || 'unknown'} model=${model || 'unknown'}`,
    `client_transcription_id=${dictation.client_transcription_id || 'unknown'}`,
  ];
  // Either half is enough: a message alone gives "error=unknown No network", and a code alone
  // loses the space behind it.
  if (error_code || error_message)
    lines.push(`error=${error_code || 'unknown'} ${error_message ?? ''}`.trimEnd());
  // A duration of 0 is printed too, so this must not become a test for truth.
  if (audio_duration_ms !== null) lines.push(`audio_duration_ms=${audio_duration_ms}`);
  if (text) lines.push(`text_preview=${JSON.stringify(text)}`);
  // Both are compared after folding and cutting: texts that differ just in white space, or beyond
  // the preview, count as the same.
  if (rawText && rawText !== text) lines.push(`raw_text_preview=${JSON.stringify(rawText)}`);
  return lines.join('\n');
}

export const formatDebugTranscriptionsSection = (dictations: TranscriptionItem[]): string =>
  [
    `===== Last ${DEBUG_TRANSCRIPTION_LIMIT} dictations =====`,
    dictations.map(formatDebugTranscription).join('\n\n') || '(no dictations found)',
  ].join('\n');
