/*
 * Tries the search as a whole: a database in a temporary folder, a vector database that runs as a
 * real process, and a worker whose model knows six words. Each test opens what the application
 * would open at its start, and opening twice in one test stands for a restart, as the folder stays
 * the same. Index updates run unawaited after a change, so tests poll where they depend on one and
 * ask once where the answer must be right immediately. What a test starts is put into a shared
 * list and ended before the folder is removed.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { bytesOf } from '../../base/floatBytes.ts';
import { SecretCrypto } from '../../base/secretCrypto.ts';
import { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { FakeSecrets } from '../../shell/fakeServices.ts';
import { DatabaseManager } from '../databaseManager.ts';
import { createSearch } from './createSearch.ts';
import { LocalEmbeddings } from './localEmbeddings.ts';
import { QdrantManager } from './qdrantManager.ts';
import { fuseByRank } from './searchRequests.ts';

const DATABASE = join(import.meta.dirname, '../../../test/fixtures/vectorDatabase.ts');

/** Words of the same line mean the same. */
const MEANINGS = [/\b(car|automobile)\b/gi, /\b(cat|kitten)\b/gi, /\b(money|budget)\b/gi];

/** The worker, with a model that knows those words. */
const worker = {
  isLoaded: false,
  request: vi.fn(async (method: string, payload: object) => {
    const { text = '' } = payload as { text?: string };
    // The message below must stay word for word, since LocalEmbeddings compares it to decide
    // whether to load the model again.
    if (method === 'text.load') worker.isLoaded = true;
    else if (!worker.isLoaded) throw new Error('text session not loaded');
    const vector = new Float32Array(384);
    // One place for each line of meanings: 'My car' and 'Automobile' both give 1, 0, 0, and so the
    // same direction.
    for (const [i, words] of MEANINGS.entries()) vector[i] = text.match(words)?.length ?? 0;
    // A text without any of the words has length 0; dividing by 1 keeps its zeros, where 0 / 0
    // would give NaN.
    const length = Math.hypot(...vector) || 1;
    return { embeddingBuffer: bytesOf(vector.map((value) => value / length)) } as never;
  }),
};

let folder: string;
/**
 * Run from the front; what has to happen before the database is stopped is put there with unshift.
 */
const ends: (() => unknown)[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-search-'));
  // Empty files will do, as LocalEmbeddings only looks whether they exist.
  for (const file of ['model.onnx', 'tokenizer.json']) writeFileSync(join(folder, file), '');
});
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
  rmSync(folder, { recursive: true });
});

/**
 * null stands for no program, because undefined would bring in the default.
 */
function openDatabase(program: string | null = DATABASE) {
  const qdrant = new QdrantManager(folder, join(folder, 'vectors'), () => program ?? undefined);
  ends.push(() => qdrant.stop());
  return qdrant;
}

/** The next start of the application. */
async function open(program: string | null = DATABASE) {
  const databaseManager = new DatabaseManager(folder, new SecretCrypto(new FakeSecrets(true), folder), {});
  const qdrant = openDatabase(program);
  const embeddings = new LocalEmbeddings({ bundled: folder }, worker);
  const progress = vi.fn();
  const search = createSearch(databaseManager, folder, progress, qdrant, embeddings);
  // Errors at the start are only logged, so a failed one shows later, as a search that knows words
  // alone. When this returns, the catching up is over too.
  await search.start();
  const { notes, conversations } = databaseManager;
  return {
    ...search,
    notes,
    conversations,
    progress,
    save(title: string) {
      const { note } = notes.saveNote(title, '');
      // Saving and telling the index are separate calls here, so a test can leave out the second.
      search.noteFollower.write(note);
      return note.id;
    },
    find: async (query: string) =>
      (await search.requests.semanticSearchNotes(query)).map(({ title }) => title),
    findConversation: async (query: string) =>
      (await search.requests.semanticSearchConversations(query, undefined)).map(({ title }) => title),
    /** To the database. */
    send(signal: NodeJS.Signals) {
      // QdrantManager keeps its child private, so the process is found through the pid file that
      // it writes.
      const [server] = new SidecarPidFile(folder).readAll();
      process.kill(server?.pid as number, signal);
    },
  };
}

test('notes are found by their words and by what they mean, deleted ones never', async () => {
  const { notes, noteFollower, save, find } = await open();
  save('My car');
  const gone = save('Automobile');
  save('Budget');
  const changed = save('Kitten');
  await expect.poll(() => find('automobile')).toEqual(['Automobile', 'My car']);
  await expect.poll(() => find('cat')).toEqual(['Kitten']);

  notes.deleteNote(gone); // the index hasn't heard of it
  // Not polled: a deleted note must be gone at once, although its vector is still stored.
  expect(await find('automobile')).toEqual(['My car']);
  noteFollower.write(notes.updateNote(changed, { title: 'Money' }).note as never);
  await expect.poll(() => find('cat')).toEqual([]);
  expect(await find('budget')).toEqual(['Budget', 'Money']);
  expect(await find('бюджет')).toEqual([]);
  expect(worker.request).not.toHaveBeenCalledWith('text.embed', { text: 'бюджет' }); // which it wouldn't understand
});

test('conversations are found by what was said in them, unless they are archived or deleted', async () => {
  const { conversations, conversationFollower, findConversation } = await open();
  const ids = ['One', 'Two'].map((title) => {
    const { id } = conversations.createAgentConversation(title);
    // Three messages, because the index is updated when their number divides by 3: the calls at 1
    // and 2 do nothing, the one at 3 indexes all.
    for (const text of ['a car', 'yes', 'no']) {
      conversations.addAgentMessage(id, 'user', text);
      conversationFollower.goesOn(id);
    }
    return id;
  }) as [number, number];
  await expect.poll(() => findConversation('automobile')).toEqual(['One', 'Two']);
  conversations.archiveAgentConversation(ids[0]);
  expect(await findConversation('automobile')).toEqual(['Two']);
  conversations.deleteAgentConversation(ids[1]);
  expect(await findConversation('automobile')).toEqual([]);
  // It has no messages and the index isn't told, so only the title can lead to it.
  conversations.createAgentConversation('Automobile');
  expect(await findConversation('automobile')).toEqual(['Automobile']);
});

test('without the database nothing is started; with it, what was written before is found', async () => {
  // The worker is shared by all tests, and earlier calls would count below.
  worker.request.mockClear();
  const before = await open(null);
  before.save('My car');
  expect(await before.find('car')).toEqual(['My car']);
  const refused = { success: false, error: 'Vector index not ready' };
  expect(await before.requests.semanticReindexAll()).toEqual(refused);
  expect(worker.request).not.toHaveBeenCalled();

  // The first start ended before it could write the mark of how far the index is complete, so this
  // one indexes all notes. The start waits for that, hence no polling.
  expect(await (await open()).find('automobile')).toEqual(['My car']);
});

// A killed process refuses connections, while a stopped one leaves them open without an answer;
// the second case needs a time limit.
test.each(['SIGKILL', 'SIGSTOP'] as const)('after %s to the database words are enough', async (signal) => {
  const { save, find, findConversation, conversations, send } = await open();
  save('My car');
  await expect.poll(() => find('automobile')).toEqual(['My car']);
  conversations.createAgentConversation('My car');
  send(signal);
  // A stopped process doesn't act on a polite request to end, so it is woken before the stop()
  // that is already in the list.
  ends.unshift(() => signal === 'SIGSTOP' && send('SIGCONT'));
  const start = performance.now();
  expect(await find('car')).toEqual(['My car']);
  // The regular health check may take longer than this to notice a hang, so the search has to give
  // up by itself.
  expect(performance.now() - start).toBeLessThan(2000);
  expect(await findConversation('car')).toEqual(['My car']);
});

test('all notes are indexed anew in batches, with news of how far it has come', async () => {
  const { notes, find, requests, progress, send } = await open();
  expect(await requests.semanticReindexAll()).toEqual({ success: true, indexed: 0 });
  // Saved without telling the follower, so only the reindexing can bring them in.
  for (let i = 0; i < 120; i++) notes.saveNote(i ? `Note ${i}` : 'My car', '');
  expect(await requests.semanticReindexAll()).toEqual({ success: true, indexed: 120 });
  // Batches of 50, 50 and the remaining 20. The run without notes before it reported nothing.
  expect(progress.mock.calls).toEqual([
    [50, 120],
    [100, 120],
    [120, 120],
  ]);
  expect(await find('automobile')).toEqual(['My car']);
  send('SIGKILL');
  expect(await requests.semanticReindexAll()).toEqual({ success: false, error: expect.any(String) });
});

test('the database gets two ports that are free', async () => {
  const first = openDatabase();
  await first.start();
  const port = first.getPort() as number;
  await first.stop();
  // Takes the second port of the first pair. That rules out the pair that begins at port and the
  // one that begins at port + 1, so the earliest left begins at port + 2.
  const other = createServer().listen(port + 1);
  ends.push(() => other.close());
  const second = openDatabase();
  await second.start();
  expect(second.getPort()).toBeGreaterThan(port + 1);
});

test('a database that ends at its start says why', async () => {
  const start = openDatabase('/usr/bin/ls').start(); // which doesn't know the arguments
  await expect(start).rejects.toThrow(/^qdrant process died during startup: .*unrecognized option/);
  // The handler that clears the pid file was added before the one that notes the end, so the entry
  // is gone by the time the start fails.
  expect(new SidecarPidFile(folder).readAll()).toEqual([]);
});

test('the model is loaded once, and again into the next worker', async () => {
  worker.isLoaded = false;
  worker.request.mockClear();
  const embeddings = new LocalEmbeddings({ bundled: folder }, worker);
  const loads = () => worker.request.mock.calls.filter(([method]) => method === 'text.load').length;
  // The second call finds the load of the first under way and waits for the same promise.
  await Promise.all([embeddings.embedText('cat'), embeddings.embedText('car')]);
  expect(loads()).toBe(1);
  // As if a new worker had come: the next text is refused once, the model is loaded again, and the
  // text is repeated.
  worker.isLoaded = false;
  expect((await embeddings.embedText('cat'))[1]).toBe(1);
  expect(loads()).toBe(2);
});

test('a login page in place of the model is refused, and the next download goes on', async () => {
  let isOnline = false;
  const hub = createServer((request, response) => {
    // Only the second file meets the page; model.onnx has been fetched by then and is kept.
    if (!isOnline && request.url?.endsWith('tokenizer.json')) response.setHeader('content-type', 'text/html');
    response.end(request.url);
  }).listen(0);
  ends.push(() => hub.close());
  const { port } = hub.address() as { port: number };
  const downloads = join(folder, 'cache');
  const embeddings = new LocalEmbeddings(
    { bundled: '/nowhere', downloads, hub: `http://127.0.0.1:${port}/` },
    worker,
  );
  await expect(embeddings.downloadModel()).rejects.toThrow('web page');
  expect(embeddings.isAvailable()).toBe(false);
  await expect(embeddings.embedText('cat')).rejects.toThrow('Embedding model not found');
  isOnline = true;
  // Fetches tokenizer.json alone, since files that exist are passed over.
  await embeddings.downloadModel();
  expect((await embeddings.embedText('cat'))[1]).toBe(1);
});

// In the first case 2 leads because both lists have it; then 1, 4 and 3 follow by their places,
// first, second and third. In the second case 1 and 4 are both first in their lists, and the one
// found by words wins.
test.each([
  [
    [1, 2, 3],
    [2, 4],
    [2, 1, 4, 3],
  ],
  [[1], [4], [1, 4]],
  [[], [4, 2], [4, 2]],
])('%j by words and %j by meaning are %j', (byWords, byMeaning, fused) => {
  expect(fuseByRank(byWords, byMeaning)).toEqual(fused);
});
