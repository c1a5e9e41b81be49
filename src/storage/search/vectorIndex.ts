import { setTimeout as pause } from 'node:timers/promises';
import { debugLogger } from '../../base/debugLogger.ts';
import { inTurn } from '../../base/inTurn.ts';
import { webFetch } from '../../base/webClient.ts';
import type { NoteItem } from '../common/noteChannels.ts';
import { chunkConversation } from '../conversations/chunkConversation.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { LocalEmbeddings } from './localEmbeddings.ts';
import type { QdrantManager } from './qdrantManager.ts';

const NOTES = 'notes';
const CHUNKS = 'conversation_chunks';
const DIMENSIONS = 384;
/** More of a text than the model reads would only be carried about. */
const MOST_LETTERS = 1500;
const BATCH = 50;
/** Point ids of one conversation's chunks begin at its own times this. */
const MOST_CHUNKS = 1000;
/** A conversation that is less alike has nothing to do with the question. */
const LEAST_SCORE = 0.3;
/** To the model, which knows English, all texts in other letters look alike. */
const LATIN = /\p{Script=Latin}/u;
const REQUEST_TIMEOUT_MS = 10_000;
/** People get an answer within two seconds, if need be without this one. */
const SEARCH_TIMEOUT_MS = 1500;

interface Hit {
  id: number;
  score: number;
  payload: { conversation_id: number };
}

export type OnProgress = (done: number, total: number) => void;

/** What stands for a note when it is searched by its meaning. */
export const noteEmbedText = ({ title, content, enhanced_content }: NoteItem): string =>
  `${title}\n${enhanced_content || content}`.slice(0, MOST_LETTERS);

/**
 * Finds notes and conversations by what they mean. It knows them by their ids and reads the texts itself, each when its
 * turn comes, so that the last one stays.
 */
export class VectorIndex {
  readonly #records: Pick<DatabaseManager, 'notes' | 'conversations'>;
  readonly #embeddings: LocalEmbeddings;
  readonly #database: QdrantManager;
  readonly #inTurn = inTurn();

  constructor(
    records: Pick<DatabaseManager, 'notes' | 'conversations'>,
    embeddings: LocalEmbeddings,
    database: QdrantManager,
  ) {
    this.#records = records;
    this.#embeddings = embeddings;
    this.#database = database;
  }

  /** Also when the database has ended since: then nothing is found. */
  isReady = (): boolean => this.#database.getPort() !== undefined;

  async ensureCollections(): Promise<void> {
    for (const name of [NOTES, CHUNKS]) {
      const isThere = await this.#ask('GET', name).then(
        () => true,
        () => false,
      );
      if (!isThere) await this.#ask('PUT', name, { vectors: { size: DIMENSIONS, distance: 'Cosine' } });
    }
  }

  /** New, changed or deleted ones. */
  updateNotes = (ids: number[]): Promise<void> =>
    this.#inTurn(async () => {
      const notes = this.#records.notes.getNotesByIds(ids);
      const texts = new Map(notes.map((note) => [note.id, noteEmbedText(note)]));
      const deleted = ids.filter((id) => !texts.has(id));
      if (deleted.length) await this.#ask('POST', `${NOTES}/points/delete?wait=true`, { points: deleted });
      await this.#write(
        NOTES,
        Array.from(texts, ([id, text]) => ({ id, text, payload: {} })),
      );
    });

  /** Goes on after a failure, and gives the last one. */
  async reindexAll(ids: number[], onProgress?: OnProgress): Promise<{ written: number; error?: Error }> {
    let written = 0;
    let failure: Error | undefined;
    for (let offset = 0; offset < ids.length; offset += BATCH) {
      const batch = ids.slice(offset, offset + BATCH);
      try {
        await this.updateNotes(batch);
        written += batch.length;
      } catch (error) {
        debugLogger.debug('Vector reindex batch failed', { offset, error });
        failure = error as Error;
      }
      onProgress?.(offset + batch.length, ids.length);
    }
    return { written, error: failure };
  }

  updateConversation = (id: number): Promise<void> =>
    this.#inTurn(async () => {
      const filter = { must: [{ key: 'conversation_id', match: { value: id } }] };
      await this.#ask('POST', `${CHUNKS}/points/delete?wait=true`, { filter });
      const conversation = this.#records.conversations.getAgentConversation(id);
      if (!conversation || conversation.deleted_at) return;
      const chunks = chunkConversation(conversation.title, conversation.messages).slice(0, MOST_CHUNKS);
      const points = chunks.map(({ chunkIndex, text }) => ({
        id: id * MOST_CHUNKS + chunkIndex,
        text,
        payload: { conversation_id: id, chunk_index: chunkIndex },
      }));
      await this.#write(CHUNKS, points);
    });

  /** The ids of the notes that come closest, the best first; none on any failure. */
  async search(query: string, limit: number): Promise<number[]> {
    const hits = await this.#search(NOTES, query, limit);
    return hits.filter(({ score }) => score > LEAST_SCORE).map(({ id }) => id);
  }

  /** The same for conversations, of which several chunks may come close. */
  async searchConversations(query: string, limit: number): Promise<number[]> {
    const hits = await this.#search(CHUNKS, query, 3 * limit);
    const ids = hits
      .filter(({ score }) => score >= LEAST_SCORE)
      .map(({ payload }) => payload.conversation_id);
    return [...new Set(ids)].slice(0, limit);
  }

  async #search(collection: string, query: string, limit: number): Promise<Hit[]> {
    if (!LATIN.test(query)) return [];
    const late = pause(SEARCH_TIMEOUT_MS, undefined, { ref: false }).then(() => {
      throw new Error('No answer in time');
    });
    try {
      return await Promise.race([this.#find(collection, query, limit), late]);
    } catch (error) {
      debugLogger.debug('Vector search failed', { collection, error });
      return [];
    }
  }

  async #find(collection: string, query: string, limit: number): Promise<Hit[]> {
    this.#refuse();
    const vector = Array.from(await this.#embeddings.embedText(query));
    return this.#ask('POST', `${collection}/points/search`, { vector, limit, with_payload: true });
  }

  async #write(collection: string, points: { id: number; text: string; payload: object }[]): Promise<void> {
    if (!points.length) return;
    this.#refuse();
    const vectors = await this.#embeddings.embedTexts(points.map(({ text }) => text));
    await this.#ask('PUT', `${collection}/points?wait=true`, {
      points: points.map(({ id, payload }, i) => ({ id, payload, vector: Array.from(vectors[i] ?? []) })),
    });
  }

  /** Before a text is turned into a vector that nobody would take. */
  #refuse(): void {
    if (!this.#database.isReady()) throw new Error('The vector database does not answer');
  }

  async #ask<T>(method: string, path: string, body?: object): Promise<T> {
    const response = await webFetch(`http://127.0.0.1:${this.#database.getPort()}/collections/${path}`, {
      method,
      headers: { 'content-type': 'application/json' },
      body: body && JSON.stringify(body),
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    const text = await response.text();
    if (!response.ok)
      throw new Error(`The vector database answers ${response.status}: ${text.slice(0, 200)}`);
    return JSON.parse(text).result;
  }
}
