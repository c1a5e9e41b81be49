/*
 * Describes chats with a language model and the channels through which a page reads and changes
 * them. The record types build on one another, from the plain conversation to the preview with its
 * last message. Each channel ties a function type to a channel name, and the declaration at the
 * end puts the page's side of them on the global `Bridge`.
 */
import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { SyncedRecord } from './syncedRecord.ts';

/** A chat with a language model. Times are UTC; those of the cloud are written with a "T". */
export interface Conversation extends SyncedRecord {
  id: number;
  title: string;
  /** The note that it is about. */
  note_id: number | null;
  archived_at: string | null;
  client_conversation_id: string;
  created_at: string;
  updated_at: string;
}

/**
 * Metadata goes in as an object through `addAgentMessage` but comes back as text, so whoever reads
 * it has to parse it.
 */
export interface AgentMessage {
  id: number;
  conversation_id: number;
  /**
   * `addAgentMessage` and `last_message_role` take their type from here, so a new role needs
   * adding only in this place.
   */
  role: 'user' | 'assistant' | 'system';
  content: string;
  /** A record, as JSON. */
  metadata: string | null;
  created_at: string;
}

/**
 * Picked from `Conversation`, so these fields keep the same types when that one changes.
 */
export interface NoteConversation extends Pick<Conversation, 'id' | 'title' | 'created_at' | 'updated_at'> {
  message_count: number;
}

export interface ConversationPreview extends NoteConversation {
  archived_at: string | null;
  cloud_id: string | null;
  /**
   * Allow for null in this and the role: a conversation is created from a title and a note alone,
   * without any message.
   */
  last_message: string | null;
  last_message_role: AgentMessage['role'] | null;
}

/**
 * Only `getAgentConversation` answers with this. The lists come without messages, which
 * `getAgentMessages` can fetch for one conversation.
 */
export type ConversationWithMessages = Conversation & { messages: AgentMessage[] };

/**
 * The number after a channel's name equals the count of its function's parameters, optional ones
 * included: `addAgentMessage` has four and says 4. Keep the two in step when adding a parameter.
 */
export const conversationChannels = {
  createAgentConversation: request<(title?: string, noteId?: number | null) => Conversation>(
    'db-create-agent-conversation',
    2,
  ),
  /** Deleted ones too. */
  getConversationsForNote: request<(noteId: number, limit?: number) => NoteConversation[]>(
    'db-get-conversations-for-note',
    2,
  ),
  getAgentConversations: request<(limit?: number) => Conversation[]>('db-get-agent-conversations', 1),
  /** Also a deleted one. */
  getAgentConversation: request<(id: number) => ConversationWithMessages | null>(
    'db-get-agent-conversation',
    1,
  ),
  deleteAgentConversation: request<(id: number) => { success: boolean }>('db-delete-agent-conversation', 1),
  updateAgentConversationTitle: request<(id: number, title: string) => { success: true }>(
    'db-update-agent-conversation-title',
    2,
  ),
  addAgentMessage: request<
    (conversationId: number, role: AgentMessage['role'], content: string, metadata?: object) => AgentMessage
  >('db-add-agent-message', 4),
  getAgentMessages: request<(conversationId: number) => AgentMessage[]>('db-get-agent-messages', 1),
  /** Either the archived ones or the others. */
  getAgentConversationsWithPreview: request<
    (limit?: number, offset?: number, includeArchived?: boolean) => ConversationPreview[]
  >('db-get-agent-conversations-with-preview', 3),
  searchAgentConversations: request<(query: string, limit?: number) => ConversationPreview[]>(
    'db-search-agent-conversations',
    2,
  ),
  archiveAgentConversation: request<(id: number) => { success: true }>('db-archive-agent-conversation', 1),
  unarchiveAgentConversation: request<(id: number) => { success: true }>(
    'db-unarchive-agent-conversation',
    1,
  ),
  updateAgentConversationCloudId: request<(id: number, cloudId: string) => { success: true }>(
    'db-update-agent-conversation-cloud-id',
    2,
  ),
};

/** Every window gets it, but no page listens. */
export const conversationEvents = {
  deleted: event<{ id: number }>('conversation-deleted'),
};

/**
 * Interfaces of the same name merge, so this adds to what other channel files declare on `Bridge`.
 * A method name used here must not appear there with another type.
 */
declare global {
  interface Bridge extends PageSide<typeof conversationChannels> {}
}
