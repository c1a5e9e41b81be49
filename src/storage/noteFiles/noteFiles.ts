import { debugLogger } from '../../base/debugLogger.ts';
import type { NoteItem } from '../common/noteChannels.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { NoteFollower } from '../noteChanges.ts';
import { segmentsOf, speakerNames, type TranscriptFormats } from '../transcriptFormats.ts';
import { MarkdownMirror, type MirroredNote } from './markdownMirror.ts';

/** In a rebuild. Node has four threads for files, and a disk that doesn't answer keeps each that asks it. */
const WRITTEN_TOGETHER = 3;

export type NoteFiles = ReturnType<typeof createNoteFiles>;

/** Keeps the notes as Markdown files while people want them. Each start begins without: the windows say when. */
export function createNoteFiles(
  databaseManager: DatabaseManager,
  { formatMd }: Pick<TranscriptFormats, 'formatMd'>,
) {
  const { notes, folders } = databaseManager;
  const mirror = new MarkdownMirror();
  let isEnabled = false;

  const describe = (note: NoteItem): MirroredNote => ({
    note,
    folderName: folders.getFolderName(note.folder_id),
    transcript() {
      const segments = segmentsOf(note);
      return segments.length ? formatMd(note, segments, speakerNames(databaseManager, note.id)) : '';
    },
  });

  /** Nobody waits for it: a disk in the network may take its time, or never answer. The log says what went wrong. */
  const follow = (verb: string, what: string, context: object, work: () => Promise<void>): void => {
    if (isEnabled) void attempt(`Failed to ${verb} ${what}`, work, context);
    else debugLogger.debug(`Mirror ${verb} skipped: note files disabled`, context, 'note-files');
  };

  return {
    mirror,
    isEnabled: () => isEnabled,
    setEnabled(enabled: boolean) {
      isEnabled = enabled;
    },

    async rebuild(basePath: string): Promise<void> {
      await mirror.init(basePath);
      let last = 0;
      const count = await mirror.rebuildAll(() => {
        const some = notes.getNotesAfter(last, WRITTEN_TOGETHER);
        last = some.at(-1)?.id ?? last;
        return some.map(describe);
      });
      debugLogger.info('Markdown mirror rebuild complete', { count }, 'note-files');
    },

    follower: {
      name: 'note files',
      write: (note) =>
        follow('write', 'note file', { noteId: note.id }, () => mirror.writeNote(describe(note))),
      remove: (noteIds) => follow('delete', 'note file', { noteIds }, () => mirror.deleteNotes(noteIds)),
    } satisfies NoteFollower,
    createFolder: (folderName: string) =>
      follow('ensure', 'folder', {}, () => mirror.ensureFolder(folderName)),
    renameFolder: (oldName: string, newName: string) =>
      follow('rename', 'folder', {}, () => mirror.renameFolder(oldName, newName)),
    deleteFolder: (folderName: string) =>
      follow('delete', 'folder', {}, () => mirror.deleteFolder(folderName)),
  };
}

/** Says what went wrong in the log, and to whoever asked. */
export async function attempt(
  failure: string,
  work: () => Promise<unknown>,
  context: object = {},
): Promise<{ success: boolean; error?: string }> {
  try {
    await work();
    return { success: true };
  } catch (error) {
    const { message, code = message } = error as NodeJS.ErrnoException; // the message may name the file
    debugLogger.error(failure, { ...context, error: code }, 'note-files');
    return { success: false, error: message };
  }
}
