/*
 * Checks dictations from the page's side against a storage opened afresh for each test. Calls go
 * through page, events are collected through news, and edit changes rows directly where a test
 * needs a state that only the cloud would produce. Each call of news hands over what came since
 * the one before, so the order of those calls matters.
 */
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openStorage } from '../../../test/storage.ts';

test('a dictation is kept, listed newest first, and every window hears of it', async () => {
  const { page, news } = await openStorage();
  const { id, transcription } = await page.saveTranscription('Привет');
  expect(transcription).toMatchObject({ id, status: 'completed', sync_status: 'pending', error_code: null });
  // The length of a UUID: 32 hexadecimal digits and four hyphens.
  expect(transcription.client_transcription_id).toMatch(/^[\da-f-]{36}$/);
  expect(await news()).toEqual([['transcription-added', transcription]]);

  const failure = { status: 'failed' as const, errorMessage: 'No network', errorCode: 'OFFLINE' };
  await page.saveTranscription('', null, failure);
  // With the two saved before, this makes 52. The list without a limit argument stops at 50, so it
  // runs from "49" down to "0" and leaves out the failed one and the very first.
  for (let i = 0; i < 50; i++) await page.saveTranscription(`${i}`);
  expect((await page.getTranscriptions()).map(({ text }) => text)).toEqual(
    Array.from({ length: 50 }, (_, i) => `${49 - i}`),
  );
  expect(await page.getTranscriptions(0)).toEqual([]);
  // A limit of -1 gives everything. Newest come first, so the first dictation is last and the
  // failed one is just before it.
  const all = await page.getTranscriptions(-1);
  expect(all.at(-2)).toMatchObject({ status: 'failed', error_message: 'No network', error_code: 'OFFLINE' });

  expect(await page.updateTranscriptionText(id, 'Пока', null)).toMatchObject({
    transcription: { text: 'Пока' },
  });
  expect(await page.updateTranscriptionText(99, 'Пока', null)).toEqual({
    success: true,
    transcription: null,
  });
});

test('one that the cloud knows stays as a tombstone, any other is gone', async () => {
  const { page, news, edit } = await openStorage();
  for (const text of ['local', 'uploaded', 'buried', 'third', 'fourth']) await page.saveTranscription(text);
  // Ids follow the order of saving, so "uploaded" is 2 and "buried" is 3.
  edit("UPDATE transcriptions SET cloud_id = 'known', sync_status = 'synced' WHERE id IN (2, 3)");
  await page.saveTranscriptionAudio(1, new Uint8Array(1));
  // Takes away the events of the five saves, so that the check below sees deletions only.
  await news();

  expect(await page.deleteTranscription(1)).toEqual({ success: true, id: 1 });
  expect(await page.getAudioPath(1)).toBeNull();
  expect(await page.getTranscriptionById(1)).toBeNull();
  expect(await page.deleteTranscription(3)).toEqual({ success: true, id: 3 });
  const tombstone = await page.getTranscriptionById(3);
  expect(tombstone).toMatchObject({ sync_status: 'pending', deleted_at: expect.any(String) });
  // The first is gone, 3 is already a tombstone and 99 never existed: none of them counts as
  // deleted, and none adds an event.
  for (const id of [1, 3, 99]) expect(await page.deleteTranscription(id)).toEqual({ success: false, id });
  expect(await news()).toEqual([
    ['transcription-deleted', { id: 1 }],
    ['transcription-deleted', { id: 3 }],
  ]);

  // Of the five, 2, 4 and 5 were left. The tombstone isn't counted, and it comes through
  // unchanged.
  expect(await page.clearTranscriptions()).toEqual({ cleared: 3, success: true });
  expect(await page.getTranscriptions()).toEqual([]);
  expect(await page.getTranscriptionById(3)).toEqual(tombstone);
  expect(await news()).toEqual([['transcriptions-cleared', { cleared: 3 }]]);
});

test('recordings outlive a history that can’t be cleared', async () => {
  const { page, userData, databaseManager } = await openStorage();
  await page.saveTranscriptionAudio(1, new Uint8Array(1));
  // With the database closed, clearing the records throws before the audio is touched.
  databaseManager.close();
  await expect(page.clearTranscriptions()).rejects.toThrow('Database not initialized');
  expect(readdirSync(join(userData, 'audio'))).toHaveLength(1);
});
