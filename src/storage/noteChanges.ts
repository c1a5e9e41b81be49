import type { Announce } from '../bridge/sendEvent.ts';
import type { AfterReply } from './afterReply.ts';
import { type NoteItem, noteChannels } from './common/noteChannels.ts';

/** What is kept in step with the notes, such as their files or an index. */
export interface NoteFollower {
  /** Stands in the log if it fails. */
  name: string;
  write(note: NoteItem): unknown;
  remove(ids: number[]): unknown;
}

export type NoteChanges = ReturnType<typeof noteChanges>;

/** What follows a change of the notes, whoever made it: a window, a program, a meeting, the cloud. */
export function noteChanges(announce: Announce, afterReply: AfterReply, followers: NoteFollower[]) {
  const write = (note: NoteItem) => {
    if (note.deleted_at) return remove([note.id]); // a tombstone may change, too
    for (const follower of followers) afterReply.do(follower.name, () => follower.write(note));
  };
  const remove = (ids: number[]) => {
    for (const follower of followers) afterReply.do(follower.name, () => follower.remove(ids));
  };
  return {
    added(note: NoteItem) {
      announce(noteChannels.onNoteAdded, note);
      write(note);
    },
    updated(note: NoteItem) {
      announce(noteChannels.onNoteUpdated, note);
      write(note);
    },
    deleted(id: number) {
      announce(noteChannels.onNoteDeleted, { id });
      remove([id]);
    },
    /** Notes that went with their folder, which is what the windows are told of. */
    deletedWithFolder: remove,
  };
}
