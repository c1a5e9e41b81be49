/*
 * Describes the one object through which the storage requests reach the records, the audio, the
 * note files and the ways to tell others of a change; it holds types only.
 */
import type { Announce } from '../bridge/sendEvent.ts';
import type { AfterReply } from './afterReply.ts';
import type { DatabaseManager } from './databaseManager.ts';
import type { AudioStorageManager } from './dictations/audioStorageManager.ts';
import type { NoteChanges } from './noteChanges.ts';
import type { NoteFiles } from './noteFiles/noteFiles.ts';

/** What the requests of this room share. */
export interface StorageWorld {
  databaseManager: DatabaseManager;
  audioStorageManager: AudioStorageManager;
  afterReply: AfterReply;
  /** After the reply. */
  announce: Announce;
  noteChanges: NoteChanges;
  noteFiles: NoteFiles;
  /**
   * Gets no more than the note's id, so whoever listens must look up the participants.
   */
  onParticipants: (noteId: number) => void;
}
