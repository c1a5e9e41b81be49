/*
 * Plays the sync with the cloud through the requests a page can make: what waits to be uploaded,
 * what a copy from the cloud may overwrite, and what a purge removes and announces. Each test
 * opens a storage of its own, so ids start at 1 and are written as plain numbers. Where events
 * matter, news hands over those that have come since it was last called.
 */
import { expect, test } from 'vitest';
import { openStorage } from '../../test/storage.ts';

const ids = (records: { id: number }[]) => records.map(({ id }) => id);

test('what is new or deleted waits for the cloud until it has been told', async () => {
  const { page } = await openStorage();
  // One note for each fate, with the ids 1 to 4 in this order.
  for (const title of ['new', 'uploaded', 'refused', 'never uploaded']) await page.saveNote(title, '');
  expect(ids(await page.getPendingNotes())).toEqual([1, 2, 3, 4]);
  expect(await page.markNoteSynced(2, 'cloud-2')).toEqual({ success: true });
  // A refused note no longer waits either, which is why only note 1 is left below.
  await page.markNoteSyncError(3);
  // The cloud never had this one, so it leaves the uploads without joining the deletes.
  await page.deleteNote(4);
  expect(ids(await page.getPendingNotes())).toEqual([1]);
  expect(await page.getPendingNoteDeletes()).toEqual([]);
  await page.deleteNote(2);
  expect(await page.getPendingNoteDeletes()).toMatchObject([{ id: 2, cloud_id: 'cloud-2' }]);
  // The same call that confirms an upload also confirms a delete.
  await page.markNoteSynced(2, 'cloud-2');
  expect(await page.getPendingNoteDeletes()).toEqual([]);
  // No folder was made here: these two come with a new storage.
  expect(await page.getPendingFolders()).toHaveLength(2);
  // An id that doesn't exist is no error.
  expect(await page.markConversationSynced(99, 'nobody’s')).toEqual({ success: true });
});

test('a copy from the cloud replaces a record, except for what only this device knows', async () => {
  const { page } = await openStorage();
  const note = {
    id: 'cloud-1',
    client_note_id: 'one',
    title: 'List',
    content: 'milk',
    created_at: '2026-01-01',
  };
  const first = await page.upsertNoteFromCloud({ ...note, note_type: 'upload', updated_at: '2026-01-02' }, 1);
  expect(first).toMatchObject({
    sync_status: 'synced',
    cloud_id: 'cloud-1',
    folder_id: 1,
    note_type: 'upload',
  });
  // Deleted on this device only; the next copy from the cloud must not bring the note back.
  await page.deleteNote(first.id);
  // Differs in content, type and creation time, to show which side wins: content and folder follow
  // the cloud, while type, creation time and deletion stay as they were here.
  const changed = { ...note, content: 'bread', note_type: 'personal' as const, created_at: '2027-01-01' };
  expect(await page.upsertNoteFromCloud(changed, null)).toMatchObject({
    ...{ id: first.id, content: 'bread', folder_id: null, sync_status: 'synced' },
    ...{ note_type: 'upload', created_at: '2026-01-01', deleted_at: expect.any(String) },
  });
  // The database's own constraints refuse a bad copy, and the page gets the error. Without a
  // client id there is nothing to match a record by.
  await expect(page.upsertNoteFromCloud({ ...note, title: undefined }, null)).rejects.toThrow('NOT NULL');
  await expect(page.upsertNoteFromCloud(note, 99)).rejects.toThrow('FOREIGN KEY');
  await expect(page.upsertNoteFromCloud({ title: '', content: '' }, null)).rejects.toThrow('no client id');

  const dictation = { id: 'cloud-2', client_transcription_id: 'two', created_at: '2026-01-01 08:00:00' };
  const pulled = await page.upsertTranscriptionFromCloud(dictation);
  expect(pulled).toMatchObject({ text: '', status: 'completed', created_at: '2026-01-01 08:00:00' });
  // The timestamp is not taken from created_at. Both are texts that begin with year and month, so
  // comparing them as texts compares the times.
  expect(pulled.timestamp > '2026-02').toBe(true);

  const folder = { id: 'cloud-3', client_folder_id: 'three', created_at: '2026-01-01 08:00:00' };
  // What the copy lacks is filled in: the order is 0, and the time of the change is that of
  // creation.
  const ideas = { name: 'Ideas', sort_order: 0, is_default: 0, updated_at: folder.created_at };
  expect(await page.upsertFolderFromCloud({ ...folder, name: 'Ideas' })).toMatchObject(ideas);
  // A new storage already has a folder of this name. The refused copy leaves the record as it was,
  // as the next line shows.
  await expect(page.upsertFolderFromCloud({ ...folder, name: 'Personal' })).rejects.toThrow('UNIQUE');
  expect(await page.getFolderByClientId('three')).toMatchObject(ideas);
});

test('a conversation from the cloud comes with exactly its messages, or not at all', async () => {
  const { page } = await openStorage();
  const copy = { id: 'cloud-1', client_conversation_id: 'one', title: 'Soup' };
  const { id } = await page.upsertConversationFromCloud(copy, [
    { role: 'user', content: 'Borscht?' },
    { role: 'assistant', content: 'Yes', metadata: { model: 'small' } },
  ]);
  // The cast gets the role past the type checker, so that the database has to refuse it.
  const robot = { role: 'robot' as 'user' };
  await expect(page.upsertConversationFromCloud({ ...copy, title: 'Robots' }, [robot])).rejects.toThrow(
    'CHECK',
  );
  // The failed copy had a new title and would have replaced the messages. Neither happened, so
  // title and messages are written together.
  expect(await page.getAgentConversation(id)).toMatchObject({
    title: 'Soup',
    updated_at: expect.stringMatching(/T.*Z$/),
    messages: [{ content: 'Borscht?' }, { metadata: '{"model":"small"}' }],
  });
  // Nulls from the cloud become a user's empty message, and this one message replaces the two
  // before it.
  const silent = { role: null, content: null, metadata: null, created_at: null } as object;
  await page.upsertConversationFromCloud(copy, [silent]);
  expect(await page.getAgentMessages(id)).toMatchObject([{ role: 'user', content: '', metadata: null }]);
  // Leaving the messages out means that there are none, not that the old ones stay.
  await page.upsertConversationFromCloud(copy);
  expect(await page.getAgentMessages(id)).toEqual([]);
});

test('what is purged is gone with all that belongs to it, and every window hears of it once', async () => {
  const { page, news } = await openStorage();
  const folder = await page.createFolder('Ideas');
  if (!folder.success) throw new Error(folder.error);
  const { id } = folder.folder;
  for (const title of ['live', 'deleted']) await page.saveNote(title, '', undefined, null, null, id);
  // The note is only marked as deleted and still belongs to the folder, so the purge must take it
  // along: noteIds has both 1 and 2.
  await page.deleteNote(2);
  await page.saveNote('elsewhere', '');
  await page.saveTranscription('Привет');
  await page.createAgentConversation();
  await page.addAgentMessage(1, 'user', 'Hi');
  // Takes away the events of the preparations, so that only those of the purges are compared
  // below.
  await news();

  expect(await page.hardDeleteFolder(id)).toEqual({ success: true, id, noteIds: [1, 2], name: 'Ideas' });
  expect(await page.hardDeleteFolder(id)).toEqual({ success: false, id, noteIds: [], name: null });
  expect(await page.hardDeleteNote(3)).toEqual({ success: true, id: 3 });
  expect(await page.hardDeleteTranscription(1)).toEqual({ success: true, id: 1 });
  expect(await page.hardDeleteConversation(1)).toEqual({ success: true });
  expect(await page.hardDeleteConversation(1)).toEqual({ success: false });
  expect(await page.getAgentMessages(1)).toEqual([]);
  // The folder's notes get no event of their own, and the second tries, which found nothing,
  // announce nothing.
  expect(await news()).toEqual([
    ['folder-deleted', { id }],
    ['note-deleted', { id: 3 }],
    ['transcription-deleted', { id: 1 }],
    ['conversation-deleted', { id: 1 }],
  ]);
});
