import { basename } from 'node:path';
import type { NoteItem } from '../common/noteChannels.ts';

const SLUG_LENGTH = 60;

/** Without what some system doesn't take in a file's name. */
export const safeFileName = (name: string): string =>
  name.replace(/[/\\?%*:|<>"]/g, '-').replaceAll('\0', '-');

/** One folder's directory in the mirror, never a place outside. */
export function directoryOf(folderName: string): string {
  const name = safeFileName(folderName || 'Personal');
  return /^\.+$/.test(name) ? `-${name}` : name;
}

/** `12-shopping-list`. An emoji that the end cuts in half goes: the file would come back with another name. */
export function stemOf({ id, title }: Pick<NoteItem, 'id' | 'title'>): string {
  const slug = safeFileName(title || 'Untitled')
    .trim()
    .replace(/\s+/g, '-')
    .toLowerCase()
    .slice(0, SLUG_LENGTH)
    .replace(/[\uD800-\uDBFF]$/, '')
    .toWellFormed();
  return `${id}-${slug}`;
}

/** The note that a file may belong to, by its name. Earlier versions wrote transcripts as text. */
export const noteIdOf = (path: string): number | undefined =>
  Number(/^(\d+)-.*(?:\.md|-transcript\.txt)$/s.exec(basename(path))?.[1]) || undefined;

export type FileKind = 'note' | 'transcript';

/** What the mirror wrote, and may replace or delete. People keep files of their own beside it. */
export function kindOf(path: string, content: string): FileKind | undefined {
  if (path.endsWith('.txt')) return 'transcript';
  const [, id] = /^\uFEFF?---\r?\nid: (\d+)\r?\n/.exec(content) ?? [];
  if (id) return Number(id) === noteIdOf(path) ? 'note' : undefined;
  const isTranscript = path.endsWith('-transcript.md') && /^# .*?\n\r?\n\*\*Date:\*\* /s.test(content);
  return isTranscript ? 'transcript' : undefined;
}

export function noteFileContent(note: NoteItem, folderName: string): string {
  const now = new Date().toISOString();
  return [
    '---',
    `id: ${note.id}`,
    `title: ${yamlText(note.title)}`,
    `type: ${note.note_type || 'personal'}`,
    `folder: ${yamlText(folderName || 'Personal')}`,
    `created: ${note.created_at || now}`,
    `updated: ${note.updated_at || now}`,
    '---',
    '',
    note.enhanced_content || note.content,
  ].join('\n');
}

function yamlText(text: string): string {
  if (text && !/[:#{}[\],&*?|>!%@`"'\r\n]/.test(text)) return text;
  const escaped = text.replace(/["\\]/g, '\\$&').replaceAll('\n', '\\n').replaceAll('\r', '\\r');
  return `"${escaped}"`;
}
