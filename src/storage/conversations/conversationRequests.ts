/*
 * Builds the handlers of the conversation channels from the database's own methods, and wraps two
 * of them so that a follower hears of new messages and deletions.
 */
import type { Handlers } from '../../bridge/channels.ts';
import type { conversationChannels } from '../common/conversationChannels.ts';
import type { DatabaseManager } from '../databaseManager.ts';

/** What is kept in step with the conversations. */
export interface ConversationFollower {
  goesOn(id: number): void;
  remove(id: number): void;
}

export function conversationRequests({ conversations }: DatabaseManager, follower: ConversationFollower) {
  return {
    ...conversations,
    addAgentMessage(conversationId, role, content, metadata) {
      // Stored first: should this throw, the follower hears nothing of a message that isn't there.
      const message = conversations.addAgentMessage(conversationId, role, content, metadata);
      follower.goesOn(conversationId);
      return message;
    },
    deleteAgentConversation(id) {
      const deleted = conversations.deleteAgentConversation(id);
      follower.remove(id);
      return deleted;
    },
  } satisfies Handlers<typeof conversationChannels>;
}
