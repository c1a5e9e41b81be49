import { useRef, useState } from 'react';

export interface Message {
  id: string;
  role: 'user' | 'assistant' | 'system';
  content: string;
  /** What it says is still to come. */
  isStreaming: boolean;
}

/** The messages on the screen, and the conversation that keeps them. */
export function useChatPersistence(onConversationCreated: (id: number) => void) {
  const [messages, setMessages] = useState<Message[]>([]);
  const conversation = useRef<number | null>(null);
  const save = async (role: Message['role'], content: string) => {
    if (conversation.current !== null) {
      await globalThis.bridge.addAgentMessage(conversation.current, role, content);
    }
  };
  return {
    messages,
    setMessages,
    handleNewChat() {
      conversation.current = null;
      setMessages([]);
    },
    async loadConversation(id: number) {
      conversation.current = id;
      const loaded = await globalThis.bridge.getAgentMessages(id);
      if (conversation.current !== id) return; // another one has been opened since
      setMessages(
        loaded.map(({ id, role, content }) => ({ id: `${id}`, role, content, isStreaming: false })),
      );
    },
    async createConversation(title: string, noteId: number | null): Promise<number> {
      const { id } = await globalThis.bridge.createAgentConversation(title, noteId);
      conversation.current = id;
      onConversationCreated(id);
      return id;
    },
    saveUserMessage: (text: string) => save('user', text),
    saveAssistantMessage: (content: string) => save('assistant', content),
  };
}
