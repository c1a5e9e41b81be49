/*
 * Checks types, so the compiler is what finds a break here; at run time `expectTypeOf` compares
 * nothing.
 */
import { expectTypeOf, test } from 'vitest';
import { event, eventFirst, type Handlers, notice, type PageSide, request, signal } from './channels.ts';

interface Note {
  id: number;
}

/**
 * The number counts optional parameters too, so `getNotes` needs 2.
 */
const table = {
  getNote: request<(id: number) => Note | null>('db-get-note', 1),
  getNotes: request<(kind?: 'personal' | 'meeting', limit?: number) => Note[]>('db-get-notes', 2),
  tell: notice<(mode: string) => void>('tell', 1),
  onNoteAdded: event<Note>('note-added'),
  onUpdate: eventFirst<Note>('update'),
  onToggle: signal('toggle'),
};

test('the compiler holds both ends of a channel to its row', () => {
  type Page = PageSide<typeof table>;
  type Main = Handlers<typeof table, { address: string }>;

  expectTypeOf<Page['getNote']>().toEqualTypeOf<(id: number) => Promise<Note | null>>();
  expectTypeOf<Parameters<Page['onUpdate']>[0]>().toEqualTypeOf<(event: unknown, payload: Note) => void>();
  // Optional parameters turn into required ones that may be undefined, which keeps the sender in
  // third place.
  expectTypeOf<Parameters<Main['getNotes']>>().toEqualTypeOf<
    ['personal' | 'meeting' | undefined, number | undefined, { address: string }]
  >();
  expectTypeOf<keyof Main>().toEqualTypeOf<'getNote' | 'getNotes' | 'tell'>();
  // @ts-expect-error a handler is missing
  const _handlers: Main = { getNote: () => null, getNotes: () => [] };
  // @ts-expect-error the argument would be dropped
  request<(id: number) => void>('delete-note');
  // @ts-expect-error the second one would be
  request<(title: string, folder?: number) => void>('save-note', 1);
  // @ts-expect-error it takes none
  notice<() => void>('notes-changed', 1);
});
