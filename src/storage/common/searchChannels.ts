import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';
import type { ConversationPreview } from './conversationChannels.ts';
import type { NoteItem } from './noteChannels.ts';

/** By meaning where the person has what that needs, else by words. */
export const searchChannels = {
  semanticSearchNotes: request<(query: string, limit?: number) => NoteItem[]>('db-semantic-search-notes', 2),
  semanticSearchConversations: request<(query: string, limit?: number) => ConversationPreview[]>(
    'db-semantic-search-conversations',
    2,
  ),
  /** Answers when all is done. */
  semanticReindexAll: request<() => { success: true; indexed: number } | Failure>('db-semantic-reindex-all'),
  onSemanticReindexProgress: event<{ done: number; total: number }>('semantic-reindex-progress'),
};

declare global {
  interface Bridge extends PageSide<typeof searchChannels> {}
}
