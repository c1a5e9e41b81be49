/*
 * Answers searches by meaning over notes and conversations, and has the notes indexed anew. The
 * index gives only ids, so the records are read from the database manager for each answer. Notes
 * come from two lists, by words and by meaning, joined by fuseByRank; conversations come by
 * meaning alone, and by words when that leaves nothing.
 */
import type { Handlers } from '../../bridge/channels.ts';
import type { searchChannels } from '../common/searchChannels.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { OnProgress, VectorIndex } from './vectorIndex.ts';

/** The usual one for reciprocal ranks: the first places count little more than those behind them. */
const RANK_OFFSET = 60;

/** One list of two, by the place in each: scores of words and of meaning can't be compared. */
export function fuseByRank(...lists: number[][]): number[] {
  const scores = new Map<number, number>();
  for (const list of lists) {
    // Places count from 0: first in one list and third in the other gives 1/60 + 1/62, about
    // 0.033, twice what a first place in a single list gives.
    for (const [place, id] of list.entries()) {
      scores.set(id, (scores.get(id) ?? 0) + 1 / (RANK_OFFSET + place));
    }
  }
  // The sort is stable, so of two equal scores the id that was met first, in the earlier list,
  // stays ahead.
  return Array.from(scores)
    .sort(([, a], [, b]) => b - a)
    .map(([id]) => id);
}

export function searchRequests(
  { notes, conversations }: Pick<DatabaseManager, 'notes' | 'conversations'>,
  index: VectorIndex,
  tellProgress: OnProgress,
) {
  return {
    async semanticSearchNotes(query, limit = 5) {
      if (!index.isReady()) return notes.searchNotes(query, limit);
      // Twice the limit, since a note below the cut in both lists can still win: place 7 in each
      // gives 2/67, more than the 1/60 of a note that leads only one.
      const byMeaning = notes.getNotesByIds(await index.search(query, 2 * limit));
      const byWords = notes.searchNotes(query, 2 * limit);
      const found = new Map([...byWords, ...byMeaning].map((note) => [note.id, note]));
      const idsOf = (list: { id: number }[]) => list.map(({ id }) => id);
      return fuseByRank(idsOf(byWords), idsOf(byMeaning))
        .slice(0, limit)
        .flatMap((id) => found.get(id) ?? []);
    },

    async semanticSearchConversations(query, limit) {
      const ids = index.isReady() ? await index.searchConversations(query, limit ?? 10) : [];
      // An id whose conversation is gone drops out here, and the filter takes deleted and archived
      // ones, so fewer than the limit may remain.
      const found = ids
        .flatMap((id) => conversations.getAgentConversation(id) ?? [])
        .filter(({ deleted_at, archived_at }) => !deleted_at && !archived_at)
        .map((conversation) => {
          const last = conversation.messages.at(-1);
          return {
            ...conversation,
            message_count: conversation.messages.length,
            last_message: last?.content ?? null,
            last_message_role: last?.role ?? null,
          };
        });
      return found.length ? found : conversations.searchAgentConversations(query, limit);
    },

    async semanticReindexAll() {
      if (!index.isReady()) return { success: false, error: 'Vector index not ready' };
      const ids = notes.getNoteIds();
      const { written, error } = await index.reindexAll(ids, tellProgress);
      // One batch that was written is enough for success; no notes at all is a success too.
      return error && !written
        ? { success: false, error: error.message }
        : { success: true, indexed: ids.length };
    },
  } satisfies Handlers<typeof searchChannels>;
}
