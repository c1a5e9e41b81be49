/*
 * Tests the conversation requests through the page of an opened storage, and chunkConversation by
 * direct calls. The first test builds up one set of chats step by step, so its later checks depend
 * on the calls before them.
 */
import { expect, test } from 'vitest';
import { openStorage } from '../../../test/storage.ts';
import { chunkConversation } from './chunkConversation.ts';

const titles = (conversations: { title: string }[]) => conversations.map(({ title }) => title);

test('lists chats with their last message, the archived ones apart', async () => {
  const { page } = await openStorage();
  const { id } = await page.createAgentConversation('Recipes', 5);
  for (const content of ['a soup?', 'Borscht', '100 % beetroot'])
    await page.addAgentMessage(id, 'user', content);
  const { metadata } = await page.addAgentMessage(id, 'assistant', 'Yes', { model: 'small' });
  expect(metadata).toBe('{"model":"small"}');
  // The database itself refuses an unknown role. The refused message isn't counted below: three
  // from the user and one from the assistant make 4.
  await expect(page.addAgentMessage(id, 'robot' as 'user', 'Hi')).rejects.toThrow('CHECK constraint');
  await page.createAgentConversation();
  await page.archiveAgentConversation((await page.createAgentConversation('Old')).id);

  const recipes = { title: 'Recipes', message_count: 4, last_message: 'Yes', last_message_role: 'assistant' };
  // Untitled comes first although it is empty: it was created after the last message to Recipes,
  // and within the same second its higher id decides.
  expect(await page.getAgentConversationsWithPreview()).toMatchObject([
    { title: 'Untitled', message_count: 0, last_message: null },
    recipes,
  ]);
  expect(await page.getAgentConversationsWithPreview(1, 1)).toMatchObject([recipes]);
  expect(titles(await page.getAgentConversationsWithPreview(undefined, undefined, true))).toEqual(['Old']);
  // Found by a message, and in spite of the small "b": LIKE ignores the case of ASCII letters.
  expect(await page.searchAgentConversations('borscht')).toMatchObject([recipes]);
  expect(await page.searchAgentConversations('RECI')).toMatchObject([recipes]);
  // As a wildcard it matches both chats that aren't archived. Taken literally it would find only
  // the one with "100 % beetroot".
  expect(await page.searchAgentConversations('%')).toHaveLength(2);
  expect(await page.searchAgentConversations('Old')).toEqual([]);

  expect(await page.deleteAgentConversation(id)).toEqual({ success: true });
  // The deleted chat is gone from this list, but the archived one is in it.
  expect(titles(await page.getAgentConversations())).toEqual(['Old', 'Untitled']);
  // The note still lists its deleted chat, with all 4 messages counted.
  expect(await page.getConversationsForNote(5)).toMatchObject([{ title: 'Recipes', message_count: 4 }]);
  expect(await page.getAgentConversation(id)).toMatchObject({
    deleted_at: expect.any(String),
    messages: [{ content: 'a soup?' }, {}, {}, { content: 'Yes' }],
  });
  expect(await page.deleteAgentConversation(99)).toEqual({ success: false });
});

test('orders by the instant, however it is written', async () => {
  const { page, edit } = await openStorage();
  const { id } = await page.createAgentConversation('evening', 1);
  await page.createAgentConversation('morning', 1);
  // Added in the wrong order on purpose: the ids contradict the times set below, so sorting by id
  // alone would fail.
  await page.addAgentMessage(id, 'assistant', 'later');
  await page.addAgentMessage(id, 'user', 'earlier');
  // Each pair mixes the two ways of writing a time on one day. Compared as text, 08:00 with its
  // "T" would pass for later than 20:00 with its space.
  edit(`
    UPDATE agent_conversations SET updated_at = '2027-01-01 20:00:00' WHERE title = 'evening';
    UPDATE agent_conversations SET updated_at = '2027-01-01T08:00:00.000Z' WHERE title = 'morning';
    UPDATE agent_messages SET created_at = '2027-01-01 20:00:00' WHERE content = 'later';
    UPDATE agent_messages SET created_at = '2027-01-01T08:00:00.000Z' WHERE content = 'earlier'`);
  const inOrder = ['evening', 'morning'];
  expect(titles(await page.getAgentConversations())).toEqual(inOrder);
  expect(titles(await page.getConversationsForNote(1))).toEqual(inOrder);
  const previews = await page.getAgentConversationsWithPreview();
  expect(titles(previews)).toEqual(inOrder);
  expect(previews[0]?.last_message).toBe('later');
  expect((await page.getAgentMessages(id)).map(({ content }) => content)).toEqual(['earlier', 'later']);
});

// Runs start at every third message and hold up to five. With 7, a third run would hold only
// message 7 and is dropped; with 8 it holds 7 and 8 and stays. With 5, the first run already has
// everything, so no second one follows.
test.each([
  [1, ['1']],
  [5, ['1 2 3 4 5']],
  [6, ['1 2 3 4 5', '4 5 6']],
  [7, ['1 2 3 4 5', '4 5 6 7']],
  [8, ['1 2 3 4 5', '4 5 6 7 8', '7 8']],
])('cuts %i messages into runs that overlap', (count, runs) => {
  const messages = Array.from({ length: count }, (_, i) => ({ role: 'user' as const, content: `${i + 1}` }));
  const system = { role: 'system' as const, content: 'Be brief' };
  // A system message is no part of any run, so a chat with nothing else gives no chunks.
  expect(chunkConversation('Title', [system])).toEqual([]);
  expect(chunkConversation('Title', [system, ...messages])).toEqual(
    runs.map((run, chunkIndex) => ({
      chunkIndex,
      text: ['Title', ...run.split(' ').map((content) => `user: ${content}`)].join('\n'),
    })),
  );
});
