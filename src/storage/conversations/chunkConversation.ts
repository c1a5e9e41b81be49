import type { AgentMessage } from '../common/conversationChannels.ts';

const MESSAGES = 5;
const STEP = 3;
const LETTERS = 1500;

export interface ConversationChunk {
  chunkIndex: number;
  text: string;
}

/** Cuts a chat into runs of messages that overlap, each short enough to be searched by its meaning. */
export function chunkConversation(
  title: string,
  messages: Pick<AgentMessage, 'role' | 'content'>[],
): ConversationChunk[] {
  const said = messages
    .filter(({ role }) => role !== 'system')
    .map(({ role, content }) => `${role}: ${content}`);
  const runs: string[][] = [];
  for (let start = 0; start < said.length; start += STEP) {
    const run = said.slice(start, start + MESSAGES);
    if (start > 0 && (run.length < 2 || said.length <= MESSAGES)) break;
    runs.push(run);
  }
  return runs.map((run, chunkIndex) => ({ chunkIndex, text: [title, ...run].join('\n').slice(0, LETTERS) }));
}
