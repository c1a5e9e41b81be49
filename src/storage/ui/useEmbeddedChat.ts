/*
 * Joins the stored conversations and the language model into one chat about the open note. When
 * the note changes, the chat is emptied, the note's conversations are looked up and the first one
 * found is opened. A message sent with no conversation open creates one first; then the text is
 * shown, saved and sent to the model with what was said before, and the finished answer is saved
 * through onComplete.
 */
import { useEffect, useRef, useState } from 'react';
import { logger } from '../../base/ui/logger.ts';
import type { NoteConversation } from '../common/conversationChannels.ts';
import { type Message, useChatPersistence } from './useChatPersistence.ts';
import { useChatStreaming } from './useChatStreaming.ts';

export interface EmbeddedChatOptions {
  noteId: number | null;
  folderId: number | null;
  noteTitle: string;
  noteContent: string;
  noteTranscript?: string;
}

/** What the language model is told of the note. */
export const describeNote = (note: EmbeddedChatOptions): string =>
  [
    `Note ID: ${note.noteId}`,
    ...(note.folderId ? [`Folder ID: ${note.folderId}`] : []),
    `Title: ${note.noteTitle}`,
    `Content:\n${note.noteContent}`,
    ...(note.noteTranscript ? [`\nTranscript:\n${note.noteTranscript}`] : []),
  ].join('\n');

/** The note's conversations, newest first. The list has the deleted ones, too. */
async function findConversations(noteId: number): Promise<NoteConversation[]> {
  const { bridge } = globalThis;
  const listed = await bridge.getConversationsForNote(noteId);
  // Whether a conversation is deleted is read from its details. Promise.all keeps the order, so
  // details[place] belongs to listed[place]: with three listed and the second deleted, the first
  // and third remain in their order.
  const details = await Promise.all(listed.map(({ id }) => bridge.getAgentConversation(id)));
  return listed.filter((_, place) => details[place] && !details[place].deleted_at);
}

/** A chat with a language model about the open note. */
export function useEmbeddedChat(options: EmbeddedChatOptions) {
  const { noteId, noteTitle } = options;
  const [conversationId, setConversationId] = useState<number | null>(null);
  const [noteConversations, setNoteConversations] = useState<NoteConversation[]>([]);
  // Tells promises that began under an earlier note which note is open now; the noteId they
  // captured is still the old one.
  const currentNote = useRef<number | null>(null);
  const persistence = useChatPersistence(setConversationId);
  const { messages, setMessages, handleNewChat, loadConversation } = persistence;
  const { agentState, sendToAI, cancelStream } = useChatStreaming({
    setMessages,
    noteContext: describeNote(options),
    onComplete: persistence.saveAssistantMessage,
  });

  function startNewChat() {
    // Cancelled before the messages change, so that an answer still on its way is neither shown in
    // the new chat nor saved to it.
    cancelStream();
    handleNewChat();
  }

  async function switchConversation(id: number) {
    cancelStream();
    await loadConversation(id);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: only another note begins anew
  useEffect(() => {
    currentNote.current = noteId;
    startNewChat();
    setNoteConversations([]);
    const open = async (id: number) => {
      const found = await findConversations(id);
      // The lookup may end after another note has been opened, and its list must not replace that
      // note's.
      if (currentNote.current !== id) return;
      setNoteConversations(found);
      if (found[0]) await switchConversation(found[0].id);
    };
    if (noteId) {
      open(noteId).catch((error) =>
        logger.warn('Failed to load the chats of a note', { noteId, error }, 'notes'),
      );
    }
    return () => {
      currentNote.current = null; // what comes now is for nobody
    };
  }, [noteId]);

  async function sendMessage(text: string) {
    if (conversationId === null) {
      await persistence.createConversation(`Note: ${noteTitle || 'Untitled'}`, noteId);
      if (noteId) {
        // Looked up after the creation, so that the list can include the new conversation, and not
        // awaited, so that it doesn't hold up the answer.
        void findConversations(noteId).then(
          (found) => currentNote.current === noteId && setNoteConversations(found),
        );
      }
    }
    const message: Message = { id: crypto.randomUUID(), role: 'user', content: text, isStreaming: false };
    setMessages((shown) => [...shown, message]);
    await persistence.saveUserMessage(text);
    // Here messages is still the list of this render, without the new one, so the message is added
    // by hand.
    await sendToAI([...messages, message]);
  }

  return {
    messages,
    agentState,
    sendMessage,
    cancelStream,
    noteConversations,
    activeConversationId: conversationId,
    switchConversation,
    startNewChat,
  };
}
