/*
 * Builds the operations on the `transcriptions` table around one database, each a single call that
 * logs its failure and throws it on. Single statements go through `run`; those that change rows in
 * several steps go through `transact`, so that they happen whole or not at all. Two columns decide
 * what a deletion does: `cloud_id` tells whether the row must stay as a tombstone, and
 * `deleted_at` marks it as one. The list leaves tombstones out, but a lookup by id still finds
 * them.
 */
import { randomUUID } from 'node:crypto';
import { SUCCESS } from '../../bridge/outcome.ts';
import type {
  SavedTranscription,
  SaveTranscriptionOptions,
  TranscriptionItem,
} from '../common/transcriptionChannels.ts';
import type { Database } from '../database.ts';

/**
 * An update writes all four columns, so whoever changes one must pass the others too or they end
 * as what is given here.
 */
export interface StoredAudio {
  hasAudio: 0 | 1;
  audioDurationMs: number | null;
  provider: string | null;
  model: string | null;
}

/** There is no recording, or no more. */
export const NO_AUDIO: StoredAudio = { hasAudio: 0, audioDurationMs: null, provider: null, model: null };

export type TranscriptionRecords = ReturnType<typeof transcriptionRecords>;

/** What was dictated. One that the cloud knows stays as a tombstone until it is deleted there, too. */
export function transcriptionRecords(database: Database) {
  // No row is undefined from SQLite and becomes null here.
  const getTranscriptionById = (id: number): TranscriptionItem | null =>
    database.run(
      'Error getting transcription by id',
      (sql) =>
        (sql.get`SELECT * FROM transcriptions WHERE id = ${id}` as TranscriptionItem | undefined) ?? null,
    );

  return {
    getTranscriptionById,

    saveTranscription(
      text: string,
      rawText: string | null = null,
      {
        status = 'completed',
        errorMessage = null,
        errorCode = null,
        clientTranscriptionId = randomUUID(),
      }: SaveTranscriptionOptions = {},
    ): SavedTranscription {
      return database.run('Error saving transcription', (sql) => {
        // `RETURNING *` brings back the row as stored, with the id and the defaults that the
        // database filled in, so no second read is needed.
        const transcription = sql.get`
          INSERT INTO transcriptions (text, raw_text, status, error_message, error_code, client_transcription_id)
          VALUES (${text}, ${rawText}, ${status}, ${errorMessage}, ${errorCode}, ${clientTranscriptionId})
          RETURNING *` as unknown as TranscriptionItem;
        return { id: transcription.id, success: true, transcription };
      });
    },

    // Dictations with the same timestamp are ordered by id, the newer first, so their order
    // doesn't change from call to call.
    getTranscriptions: (limit = 50): TranscriptionItem[] =>
      database.run(
        'Error getting transcriptions',
        (sql) =>
          sql.all`SELECT * FROM transcriptions WHERE deleted_at IS NULL
            ORDER BY timestamp DESC, id DESC LIMIT ${limit}` as unknown as TranscriptionItem[],
      ),

    updateTranscriptionText: (id: number, text: string, rawText: string | null) =>
      database.run('Error updating transcription text', (sql) => {
        sql.run`UPDATE transcriptions SET text = ${text}, raw_text = ${rawText} WHERE id = ${id}`;
        return SUCCESS;
      }),

    // The error columns are always written. A call with only a status therefore sets both to null.
    updateTranscriptionStatus: (
      id: number,
      status: TranscriptionItem['status'],
      errorMessage: string | null = null,
      errorCode: string | null = null,
    ) =>
      database.run('Error updating transcription status', (sql) => {
        sql.run`UPDATE transcriptions
          SET status = ${status}, error_message = ${errorMessage}, error_code = ${errorCode} WHERE id = ${id}`;
        return SUCCESS;
      }),

    updateTranscriptionAudio: (id: number, { hasAudio, audioDurationMs, provider, model }: StoredAudio) =>
      database.run('Error updating transcription audio', (sql) => {
        sql.run`UPDATE transcriptions SET has_audio = ${hasAudio}, audio_duration_ms = ${audioDurationMs},
          provider = ${provider}, model = ${model} WHERE id = ${id}`;
        return SUCCESS;
      }),

    getIdsWithAudio: (): number[] =>
      database.run('Error getting transcriptions with audio', (sql) =>
        sql.all`SELECT id FROM transcriptions WHERE has_audio = 1`.map(({ id }) => Number(id)),
      ),

    // Takes back only the flag; duration, provider and model stay in the row. An empty list
    // changes nothing, and if one update fails, none of them holds.
    clearAudioFlags: (ids: (number | string)[]) =>
      database.transact('Error clearing audio flags', (sql) => {
        for (const id of ids) sql.run`UPDATE transcriptions SET has_audio = 0 WHERE id = ${id}`;
        return SUCCESS;
      }),

    deleteTranscription: (id: number) =>
      database.transact('Error deleting transcription', (sql) => {
        // At most one of the two statements hits the row, as one wants a cloud id and the other
        // wants none. A dictation without one gives 0 + 1 changes and succeeds; deleting a
        // tombstone again gives 0 + 0 and doesn't. 'pending' marks the tombstone as not yet
        // synced.
        const buried = sql.run`UPDATE transcriptions SET deleted_at = CURRENT_TIMESTAMP, sync_status = 'pending'
          WHERE id = ${id} AND cloud_id IS NOT NULL AND deleted_at IS NULL`;
        const removed = sql.run`DELETE FROM transcriptions
          WHERE id = ${id} AND cloud_id IS NULL AND deleted_at IS NULL`;
        return { success: Number(buried.changes) + Number(removed.changes) > 0, id };
      }),

    clearTranscriptions: () =>
      database.transact('Error clearing transcriptions', (sql) => {
        // With three dictations that have a cloud id and two that don't, three become tombstones,
        // two rows go, and `cleared` is 5. Tombstones with a cloud id from before keep their
        // `deleted_at` and aren't counted again.
        const buried = sql.run`UPDATE transcriptions SET deleted_at = CURRENT_TIMESTAMP, sync_status = 'pending'
          WHERE cloud_id IS NOT NULL AND deleted_at IS NULL`;
        const removed = sql.run`DELETE FROM transcriptions WHERE cloud_id IS NULL`;
        return { cleared: Number(buried.changes) + Number(removed.changes), success: true as const };
      }),
  };
}
