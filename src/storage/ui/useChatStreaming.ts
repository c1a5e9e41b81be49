/*
 * Sends the conversation to the language model as one text and keeps a placeholder message on the
 * screen until the answer comes. The placeholder's id, held in a ref, marks the request that still
 * counts: cancelling clears it and a newer request replaces it, so a late answer finds another id
 * and is dropped. An answer that counts fills the placeholder and is then handed to onComplete.
 */
import { type Dispatch, type SetStateAction, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readInferenceScope } from '../../languageModels/ui/inferenceScopes.ts';
import { getAgentSystemPrompt } from '../../languageModels/ui/prompts.ts';
import { reasoningService } from '../../languageModels/ui/reasoningService.ts';
import { getAgentName } from '../../settings/ui/agentName.ts';
import { useToast } from '../../settings/ui/useToast.ts';
import type { Message } from './useChatPersistence.ts';

interface Options {
  setMessages: Dispatch<SetStateAction<Message[]>>;
  /** What the chat is about. */
  noteContext: string;
  onComplete(content: string): Promise<void>;
}

/** A model takes one text, so what was said before goes into it. */
const asText = (messages: Message[]): string =>
  messages.length === 1
    ? (messages[0] as Message).content
    : messages
        .map(({ role, content }) => `${role === 'user' ? 'User' : 'Assistant'}: ${content}`)
        .join('\n\n');

/** Asks the language model, and shows that its answer is on the way. */
export function useChatStreaming({ setMessages, noteContext, onComplete }: Options) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const [agentState, setAgentState] = useState<'idle' | 'thinking'>('idle');
  /** The message that is awaited. */
  const awaited = useRef<string>(undefined);

  function cancelStream() {
    // The request itself runs on; forgetting its id is what makes sendToAI ignore its answer or
    // its error.
    awaited.current = undefined;
    setAgentState('idle');
    setMessages((messages) => messages.filter(({ isStreaming }) => !isStreaming));
  }

  async function sendToAI(messages: Message[]) {
    const id = crypto.randomUUID();
    awaited.current = id;
    setAgentState('thinking');
    setMessages((shown) => [...shown, { id, role: 'assistant', content: '', isStreaming: true }]);
    try {
      const { model } = readInferenceScope('chatIntelligence');
      // Thrown inside the try, so that a missing model takes the same way as a failed request: the
      // placeholder goes and a toast tells why.
      if (!model) throw new Error(t('notes.actions.errors.noModel'));
      const content = await reasoningService.processText(asText(messages), model, getAgentName(), {
        systemPrompt: getAgentSystemPrompt([], noteContext),
        scope: 'chatIntelligence',
      });
      if (awaited.current !== id) return;
      setMessages((shown) =>
        shown.map((one) => (one.id === id ? { ...one, content, isStreaming: false } : one)),
      );
      setAgentState('idle');
      // Still inside the try: if this fails, the toast appears, but the answer stays on the screen
      // because it no longer counts as streaming.
      await onComplete(content);
    } catch (error) {
      if (awaited.current !== id) return;
      cancelStream();
      const description = (error as Error).message;
      toast({ title: t('notes.actions.errors.actionFailed'), description, variant: 'destructive' });
    }
  }

  return { agentState, sendToAI, cancelStream };
}
