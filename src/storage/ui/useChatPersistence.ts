/*
 * Holds the chat's messages in state and the id of their conversation in a ref, and reports that
 * id to the caller when it is set. Saving goes to the conversation the ref names; with none open,
 * the text is dropped without an error.
 */
import { useRef, useState } from 'react';

export interface Message {
  id: string;
  role: 'user' | 'assistant' | 'system';
  content: string;
  /** What it says is still to come. */
  isStreaming: boolean;
}

/** The messages on the screen, and the conversation that keeps them. */
export function useChatPersistence(onConversation: (id: number | null) => void) {
  const [messages, setMessages] = useState<Message[]>([]);
  // A ref besides the caller's state, so that a save right after createConversation already sees
  // the new id without waiting for a render.
  const conversation = useRef<number | null>(null);
  const open = (id: number | null) => {
    conversation.current = id;
    onConversation(id);
  };
  const save = async (role: Message['role'], content: string) => {
    if (conversation.current !== null) {
      await globalThis.bridge.addAgentMessage(conversation.current, role, content);
    }
  };
  return {
    messages,
    setMessages,
    handleNewChat() {
      open(null);
      setMessages([]);
    },
    async loadConversation(id: number) {
      // Set before the messages are fetched, because the check below compares against it: of two
      // quick loads the later one wins.
      open(id);
      const loaded = await globalThis.bridge.getAgentMessages(id);
      if (conversation.current !== id) return; // another one has been opened since
      setMessages(
        loaded.map(({ id, role, content }) => ({ id: `${id}`, role, content, isStreaming: false })),
      );
    },
    async createConversation(title: string, noteId: number | null) {
      const { id } = await globalThis.bridge.createAgentConversation(title, noteId);
      open(id);
    },
    saveUserMessage: (text: string) => save('user', text),
    saveAssistantMessage: (content: string) => save('assistant', content),
  };
}
