/*
 * Fills a storage with 10,000 notes, has them all indexed and meanwhile keeps asking for one note
 * as a page would, to see how long the main process leaves it waiting. Searches are timed only
 * after the indexing has ended, so the two don't compete.
 */
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { onnxWorkerClient } from '../src/speech/onnxWorkerClient.ts';
import { createSearch } from '../src/storage/search/createSearch.ts';
import { LocalEmbeddings } from '../src/storage/search/localEmbeddings.ts';
import { QdrantManager } from '../src/storage/search/qdrantManager.ts';
import { openStorage } from '../test/storage.ts';
import { median } from './tools/median.ts';

const NOTES = 10_000;
const WORDS = 200;
const SEARCHES = 50;

const fixtures = join(import.meta.dirname, '../test/fixtures');
/**
 * 5,004 words, the two that are searched for among them.
 */
const vocabulary = [
  'budget',
  'meeting',
  'cats',
  'note',
  ...Array.from({ length: 5000 }, (_, i) => `word${i}`),
];

/** What search by meaning takes of the main process; a small model and a small database stand in for the real ones. */
export default async function search() {
  const { databaseManager, userData, page } = await openStorage();
  const { noteFollower: _, ...index } = createSearch(
    databaseManager,
    userData,
    () => {},
    new QdrantManager(userData, join(userData, 'vectors'), () => join(fixtures, 'vectorDatabase.ts')),
    new LocalEmbeddings({ bundled: join(fixtures, 'speech/tones/text') }),
  );
  await index.start();
  for (let i = 0; i < NOTES; i++) {
    const words = Array.from(
      { length: WORDS },
      (_, k) => vocabulary[(i * 7919 + k * k * 31) % vocabulary.length],
    );
    databaseManager.notes.saveNote(`Note ${i}`, words.join(' '));
  }

  const find = async () => {
    const start = performance.now();
    await index.requests.semanticSearchNotes('budget meeting');
    return performance.now() - start;
  };
  const start = performance.now();
  let isIndexing = true;
  // Runs alongside the loop below, which ends when the flag falls; the promise keeps the duration
  // for the report.
  const indexing = index.requests.semanticReindexAll().then(() => {
    isIndexing = false;
    return performance.now() - start;
  });
  const waits: number[] = [];
  while (isIndexing) {
    const asked = performance.now();
    await page.getNote(1);
    waits.push(performance.now() - asked);
    // Spaces out the requests, so that they don't become a load of their own.
    await pause(5);
  }
  const searches: number[] = [];
  for (let i = 0; i < SEARCHES; i++) searches.push(await find());
  await Promise.all([index.stop(), onnxWorkerClient.stop()]);

  const figure = (name: string, value: number, unit = 'ms') => ({ name: `search: ${name}`, value, unit });
  return [
    figure('index 10,000 notes', (await indexing) / 1000, 's'),
    figure('longest wait of a page meanwhile', Math.max(...waits)),
    figure('one search among them', median(searches)),
  ];
}
