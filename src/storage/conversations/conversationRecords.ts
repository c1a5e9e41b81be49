/*
 * Reads and writes the tables agent_conversations and agent_messages, and returns its methods as a
 * plain object over one shared Database. Each method passes an error label and a callback to
 * database.run, or to transact where two writes belong together. Tombstones and archived chats are
 * left out only where a query says so, so the methods differ in what they show. CURRENT_TIMESTAMP
 * counts whole seconds, so every ordering falls back on the id to break ties.
 */
import { randomUUID } from 'node:crypto';
import { SUCCESS } from '../../bridge/outcome.ts';
import type {
  AgentMessage,
  Conversation,
  ConversationPreview,
  ConversationWithMessages,
  NoteConversation,
} from '../common/conversationChannels.ts';
import type { Database } from '../database.ts';

/** Times from the cloud are written in another form: only as days can they be compared. */
const NEWEST_FIRST = 'ORDER BY julianday(updated_at) DESC, id DESC';

/**
 * Works only inside a query that calls the chat's row "conversation". Its order is the exact
 * reverse of that in getAgentMessages, so a preview shows the message the full list ends with; of
 * two written in the same second, the higher id wins.
 */
const LAST_MESSAGE = `FROM agent_messages WHERE conversation_id = conversation.id
  ORDER BY julianday(created_at) DESC, id DESC LIMIT 1`;

/**
 * Ends within its WHERE, so users add further conditions with AND. It is spliced into the text
 * given to prepare, since the sql tags would bind it as a value. A chat without messages gets a
 * count of 0 and null for both last fields.
 */
const PREVIEWS = `SELECT id, title, created_at, updated_at, archived_at, cloud_id,
  (SELECT count(*) FROM agent_messages WHERE conversation_id = conversation.id) AS message_count,
  (SELECT content ${LAST_MESSAGE}) AS last_message, (SELECT role ${LAST_MESSAGE}) AS last_message_role
  FROM agent_conversations AS conversation WHERE deleted_at IS NULL`;

/** Chats with a language model. A deleted one stays as a tombstone, with its messages. */
export function conversationRecords(database: Database) {
  // Oldest first. By julianday, '2027-01-01T08:00:00.000Z' comes before '2027-01-01 20:00:00'; as
  // text it would come after, because "T" sorts behind a space.
  const getAgentMessages = (conversationId: number): AgentMessage[] =>
    database.run(
      'Error getting agent messages',
      (sql) =>
        sql.all`SELECT * FROM agent_messages WHERE conversation_id = ${conversationId}
          ORDER BY julianday(created_at), id` as unknown as AgentMessage[],
    );

  return {
    getAgentMessages,

    createAgentConversation: (title = 'Untitled', noteId: number | null = null): Conversation =>
      database.run(
        'Error creating agent conversation',
        (sql) =>
          sql.get`INSERT INTO agent_conversations (title, note_id, client_conversation_id)
            VALUES (${title}, ${noteId}, ${randomUUID()}) RETURNING *` as unknown as Conversation,
      ),

    // Has no condition on deleted_at or archived_at, so a note goes on listing its chats after
    // they are deleted.
    getConversationsForNote: (noteId: number, limit = 20): NoteConversation[] =>
      database.run(
        'Error getting conversations for note',
        (sql) =>
          sql.all`SELECT id, title, created_at, updated_at,
              (SELECT count(*) FROM agent_messages WHERE conversation_id = conversation.id) AS message_count
            FROM agent_conversations AS conversation WHERE note_id = ${noteId}
            ORDER BY julianday(updated_at) DESC, id DESC LIMIT ${limit}` as unknown as NoteConversation[],
      ),

    // Archived chats are included, tombstones are not.
    getAgentConversations: (limit = 50): Conversation[] =>
      database.run(
        'Error getting agent conversations',
        (sql) =>
          sql.all`SELECT * FROM agent_conversations WHERE deleted_at IS NULL
            ORDER BY julianday(updated_at) DESC, id DESC LIMIT ${limit}` as unknown as Conversation[],
      ),

    /** Of those that went on since then, or of all. */
    getConversationIds: (since = '0000-01-01'): number[] =>
      database.run('Error getting conversation ids', (sql) =>
        sql.all`SELECT id FROM agent_conversations
          WHERE deleted_at IS NULL AND julianday(updated_at) >= julianday(${since})
          ORDER BY julianday(updated_at) DESC, id DESC`.map(({ id }) => Number(id)),
      ),

    // Finds tombstones too, with their messages. Null means that no row has this id.
    getAgentConversation: (id: number): ConversationWithMessages | null =>
      database.run('Error getting agent conversation', (sql) => {
        const conversation = sql.get`SELECT * FROM agent_conversations WHERE id = ${id}`;
        return conversation
          ? { ...(conversation as unknown as Conversation), messages: getAgentMessages(id) }
          : null;
      }),

    deleteAgentConversation: (id: number) =>
      database.run('Error deleting agent conversation', (sql) => {
        // The row stays and becomes pending, so that the cloud's copy can be deleted as well. An
        // unknown id changes 0 rows, which gives success false.
        const { changes } = sql.run`UPDATE agent_conversations
          SET deleted_at = CURRENT_TIMESTAMP, updated_at = CURRENT_TIMESTAMP, sync_status = 'pending'
          WHERE id = ${id}`;
        return { success: changes > 0 };
      }),

    // Answers success for an unknown id too, as the number of changed rows isn't looked at.
    updateAgentConversationTitle: (id: number, title: string) =>
      database.run('Error updating agent conversation title', (sql) => {
        sql.run`UPDATE agent_conversations SET title = ${title}, updated_at = CURRENT_TIMESTAMP WHERE id = ${id}`;
        return SUCCESS;
      }),

    addAgentMessage: (
      conversationId: number,
      role: AgentMessage['role'],
      content: string,
      metadata?: object | null,
    ): AgentMessage =>
      database.transact('Error adding agent message', (sql) => {
        // Metadata is kept as JSON text and comes back as text, not as an object. Null and
        // undefined are both stored as NULL.
        const message = sql.get`INSERT INTO agent_messages (conversation_id, role, content, metadata)
          VALUES (${conversationId}, ${role}, ${content}, ${metadata ? JSON.stringify(metadata) : null})
          RETURNING *`;
        // Brings the chat to the front of the lists, which sort by updated_at, and lets
        // getConversationIds find it as one that went on.
        sql.run`UPDATE agent_conversations SET updated_at = CURRENT_TIMESTAMP WHERE id = ${conversationId}`;
        return message as unknown as AgentMessage;
      }),

    /** Either the archived ones or the others. */
    getAgentConversationsWithPreview: (
      limit = 50,
      offset = 0,
      includeArchived = false,
    ): ConversationPreview[] =>
      database.run(
        'Error getting agent conversations with preview',
        (_, connection) =>
          connection
            .prepare(`${PREVIEWS} AND (archived_at IS NOT NULL) = ? ${NEWEST_FIRST} LIMIT ? OFFSET ?`)
            .all(Number(includeArchived), limit, offset) as unknown as ConversationPreview[],
      ),

    /** In the query "%" and "_" stand for any text and any letter. */
    searchAgentConversations: (query: string, limit = 20): ConversationPreview[] =>
      database.run(
        'Error searching agent conversations',
        (_, connection) =>
          connection
            .prepare(
              `${PREVIEWS} AND archived_at IS NULL AND (title LIKE ?1 OR EXISTS (
                SELECT 1 FROM agent_messages WHERE conversation_id = conversation.id AND content LIKE ?1
              )) ${NEWEST_FIRST} LIMIT ?2`,
            )
            .all(`%${query}%`, limit) as unknown as ConversationPreview[],
      ),

    // Leaves updated_at alone, so the chat keeps its place in time among the archived ones.
    archiveAgentConversation: (id: number) =>
      database.run('Error archiving agent conversation', (sql) => {
        sql.run`UPDATE agent_conversations SET archived_at = CURRENT_TIMESTAMP WHERE id = ${id}`;
        return SUCCESS;
      }),

    unarchiveAgentConversation: (id: number) =>
      database.run('Error unarchiving agent conversation', (sql) => {
        sql.run`UPDATE agent_conversations SET archived_at = NULL WHERE id = ${id}`;
        return SUCCESS;
      }),

    updateAgentConversationCloudId: (id: number, cloudId: string) =>
      database.run('Error updating agent conversation cloud_id', (sql) => {
        sql.run`UPDATE agent_conversations SET cloud_id = ${cloudId} WHERE id = ${id}`;
        return SUCCESS;
      }),
  };
}
