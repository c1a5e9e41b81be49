import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import type { ConversationFollower } from '../conversations/conversationRequests.ts';
import type { DatabaseManager } from '../databaseManager.ts';
import type { NoteFollower } from '../noteChanges.ts';
import { LocalEmbeddings } from './localEmbeddings.ts';
import { QdrantManager } from './qdrantManager.ts';
import { searchRequests } from './searchRequests.ts';
import { type OnProgress, VectorIndex } from './vectorIndex.ts';

/** Each reads the whole conversation. */
const MESSAGES_BETWEEN_UPDATES = 3;

/** Search by meaning, for those who have the model and the database that it needs; for others nothing is started. */
export function createSearch(
  databaseManager: DatabaseManager,
  userData: string,
  tellProgress: OnProgress,
  qdrantManager = new QdrantManager(userData),
  localEmbeddings = new LocalEmbeddings(),
) {
  const { notes, conversations } = databaseManager;
  const index = new VectorIndex(databaseManager, localEmbeddings, qdrantManager);

  /** Nobody waits for it: what follows a change comes in turn, and the database may hang. */
  const follow = (update: () => Promise<void>) => {
    if (!index.isReady()) return;
    update().catch((error) => debugLogger.debug('Vector index update failed', { error }));
  };
  const followNotes = (ids: number[]) => follow(() => index.updateNotes(ids));

  /** What was written while the index wasn't there; the first time that is everything. */
  async function catchUp(): Promise<void> {
    const mark = join(qdrantManager.folder, 'complete-until');
    const since = await readFile(mark, 'utf8').catch(() => undefined);
    const now = new Date().toISOString();
    const { error } = await index.reindexAll(notes.getNoteIds(since));
    if (error) throw error;
    for (const id of conversations.getConversationIds(since)) await index.updateConversation(id);
    await writeFile(mark, now);
  }

  return {
    requests: searchRequests(databaseManager, index, tellProgress),
    noteFollower: {
      name: 'vector index',
      write: ({ id }) => followNotes([id]),
      remove: followNotes,
    } satisfies NoteFollower,
    conversationFollower: {
      goesOn: (id) =>
        follow(async () => {
          const isDue = conversations.getAgentMessages(id).length % MESSAGES_BETWEEN_UPDATES === 0;
          if (isDue) await index.updateConversation(id);
        }),
      remove: (id) => follow(() => index.updateConversation(id)),
    } satisfies ConversationFollower,
    async start(): Promise<void> {
      if (!qdrantManager.isAvailable()) return;
      try {
        await localEmbeddings.downloadModel();
        await qdrantManager.start();
        await index.ensureCollections();
        await catchUp();
      } catch (error) {
        debugLogger.debug('Vector index startup error (non-fatal)', { error });
      }
    },
    stop: () => qdrantManager.stop(),
  };
}
