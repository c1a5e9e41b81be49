/*
 * Builds the list of routes that the bridge searches, each with a method, a pattern for the whole
 * path, a handler and the status for success. A handler turns path, query and body into a call to
 * the store and returns plain data. `idOf` and `numberIn` convert what comes in; `live` and `gone`
 * turn a missing record into a 404. A thrown `Refusal` gives its own status, and any other error
 * ends as a 500.
 */
import { folderEvents } from '../common/folderChannels.ts';
import { deleteTranscriptionAudio } from '../dictations/audioRequests.ts';
import { deleteTranscriptionInternal } from '../dictations/transcriptionRequests.ts';
import { deleteNoteInternal } from '../noteRequests.ts';
import type { StorageWorld } from '../storageWorld.ts';

interface Input {
  /** As it stands in the path. */
  id: string;
  query: URLSearchParams;
  /** Empty when what came is no record. */
  // biome-ignore lint/suspicious/noExplicitAny: the store says which values it takes
  body: Record<string, any>;
}

export interface Route {
  method: string;
  /**
   * Its first group, if it has one, is handed to `answer` as `id`.
   */
  path: RegExp;
  /** A record, a list of them, or nothing. */
  answer(input: Input): unknown;
  /**
   * Sent when `answer` returns something; `undefined` is answered with 204 instead.
   */
  status: number;
}

/**
 * The keys are also the only statuses that a `Refusal` can be made with, so a new status needs its
 * code here.
 */
const codes = { 400: 'validation_error', 401: 'unauthorized', 403: 'forbidden', 404: 'not_found' };

/** Something that is the caller's to mend. */
export class Refusal extends Error {
  readonly status: keyof typeof codes;
  readonly code: string;

  constructor(status: keyof typeof codes, message: string) {
    super(message);
    this.status = status;
    this.code = codes[status];
  }
}

/** The first route that fits is taken, so `list` is never an id. */
export function cliRoutes(world: StorageWorld): Route[] {
  const { databaseManager, announce, noteChanges } = world;
  const { notes, folders, transcriptions } = databaseManager;
  // Both ends of the pattern are fixed, so `notes/list/` or `notes/1/2` fits no route.
  const route = (method: string, path: string, answer: Route['answer'], status = 200): Route => ({
    method,
    path: new RegExp(`^/v1/${path}$`),
    answer,
    status,
  });
  return [
    route('GET', 'health', () => ({ ok: true, version: 1 })),

    route('GET', 'notes/list', ({ query }) =>
      notes.getNotes(
        (query.get('note_type') || null) as Parameters<typeof notes.getNotes>[0],
        numberIn(query, 'limit'),
        numberIn(query, 'folder_id'),
      ),
    ),
    route('GET', 'notes/search', ({ query }) => {
      const text = query.get('q');
      // Only the check trims; the search gets the text as it was sent. Without a limit 20 is used,
      // while a limit of 0 stays 0.
      if (!text?.trim()) throw new Refusal(400, 'Search query is required');
      return notes.searchNotes(text, numberIn(query, 'limit') ?? 20);
    }),
    route('GET', 'notes/([^/]*)', ({ id }) => live('Note', id, notes.getNote(idOf('note', id)))),
    route(
      'POST',
      'notes/create',
      ({ body }) => {
        // `??` fills in only what is absent or null, so an empty title stays empty.
        const { note } = notes.saveNote(
          body.title ?? 'Untitled Note',
          body.content ?? '',
          body.note_type ?? 'personal',
          body.source_file,
          body.audio_duration_seconds,
          body.folder_id,
        );
        // Comes after saving, so the windows hear of the note as the store returned it.
        noteChanges.added(note);
        return note;
      },
      201,
    ),
    route('PATCH', 'notes/([^/]*)', ({ id, body }) => {
      const { note } = notes.updateNote(idOf('note', id), body);
      // A note that isn't there ends here, and so does a body with nothing in it to change, such
      // as `{ id: 7 }`. Both give 500, and no window is told.
      if (!note) throw new Error('Failed to write note');
      noteChanges.updated(note);
      return note;
    }),
    route('DELETE', 'notes/([^/]*)', ({ id }) => gone('Note', deleteNoteInternal(world, idOf('note', id)))),

    route('GET', 'folders/list', () => folders.getFolders()),
    route(
      'POST',
      'folders/create',
      ({ body }) => {
        const created = folders.createFolder(body.name);
        // The store reports a taken name as a value. Throwing it passes its text on to the caller
        // and skips the announcement.
        if (!created.success) throw new Error(created.error);
        announce(folderEvents.created, created.folder);
        return created.folder;
      },
      201,
    ),

    route('GET', 'transcriptions/list', ({ query }) =>
      transcriptions.getTranscriptions(numberIn(query, 'limit')),
    ),
    route('GET', 'transcriptions/([^/]*)', ({ id }) =>
      live('Transcription', id, transcriptions.getTranscriptionById(idOf('transcription', id))),
    ),
    route('DELETE', 'transcriptions/([^/]*)', ({ id }) =>
      gone('Transcription', deleteTranscriptionInternal(world, idOf('transcription', id))),
    ),
    route('DELETE', 'transcriptions/([^/]+)/audio', ({ id }) => {
      // Nothing is returned on success, so the caller gets 204.
      if (!deleteTranscriptionAudio(world, idOf('transcription', id)).success) {
        throw new Error(`Failed to delete audio for transcription ${id}`);
      }
    }),
  ];
}

/**
 * `007` gives 7. An empty segment gives 0 and `abc` gives NaN, and both are refused, as are
 * fractions, negative numbers and those too large to be exact.
 */
function idOf(kind: string, segment: string): number {
  const id = Number(segment);
  if (!Number.isSafeInteger(id) || id <= 0) throw new Refusal(404, `Invalid ${kind} id`);
  return id;
}

/** The store says whether it takes the number. */
const numberIn = (query: URLSearchParams, name: string) =>
  query.get(name) ? Number(query.get(name)) : undefined;

/**
 * A deleted record can still be found in the store, with `deleted_at` set; to the caller it is as
 * missing as one that never was. The message shows the id as a number, so `05` is reported as 5.
 */
function live<T extends { deleted_at: string | null }>(kind: string, id: string, found: T | null): T {
  if (!found || found.deleted_at) throw new Refusal(404, `${kind} ${Number(id)} not found`);
  return found;
}

/**
 * Returns nothing, which makes a successful deletion a 204.
 */
function gone(kind: string, { success, id }: { success: boolean; id: number }): void {
  if (!success) throw new Refusal(404, `${kind} ${id} not found`);
}
