/*
 * Drives the action requests through a page and checks both the replies and the news that follow.
 * Each test opens its own storage, in which the built-in action has id 1, so the first one created
 * gets id 2.
 */
import { expect, test } from 'vitest';
import { openStorage } from '../../test/storage.ts';

test('keeps actions of one’s own after the built-in one', async () => {
  const { page, news } = await openStorage();
  const created = await page.createAction(' Shorten ', undefined as never, 'Make it short\n', '');
  const action = {
    name: 'Shorten',
    description: '',
    prompt: 'Make it short',
    icon: 'sparkles',
    is_builtin: 0,
  };
  // The built-in action alone gives a highest sort_order of 0, hence 1 here.
  expect(created).toMatchObject({ success: true, action: { ...action, sort_order: 1 } });
  expect((await page.getActions()).map(({ name }) => name)).toEqual(['Generate Notes', 'Shorten']);
  // is_builtin is no column that an update may change, so it is dropped and stays 1 in the reply.
  const updated = await page.updateAction(1, { name: 'Notes', is_builtin: 0 } as object);
  expect(updated).toMatchObject({ success: true, action: { name: 'Notes', is_builtin: 1 } });
  expect(await page.deleteAction(2)).toEqual({ success: true, id: 2 });
  expect(await news()).toMatchObject([
    ['action-created', action],
    ['action-updated', { name: 'Notes' }],
    ['action-deleted', { id: 2 }],
  ]);
});

test('refuses what would leave an action useless', async () => {
  const { page, news } = await openStorage();
  const refused = (error: string) => ({ success: false, error });
  expect(await page.createAction(' ', '', ' ')).toEqual(refused('Action name is required'));
  expect(await page.createAction('Shorten', '', ' ')).toEqual(refused('Action prompt is required'));
  expect(await page.deleteAction(1)).toEqual(refused('Cannot delete built-in actions'));
  expect(await page.deleteAction(9)).toEqual(refused('Action not found'));
  expect(await page.updateAction(1, { is_builtin: 0 } as object)).toEqual({ success: false });
  // No row matches, so action is undefined, which toEqual treats as absent; nothing is announced
  // either.
  expect(await page.updateAction(9, { name: 'Nobody’s' })).toEqual({ success: true });
  // Unlike undefined, null reaches the database, whose constraint rejects it.
  await expect(page.updateAction(1, { name: null } as never)).rejects.toThrow('NOT NULL');
  expect(await news()).toEqual([]);
});
