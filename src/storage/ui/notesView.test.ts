// @vitest-environment happy-dom
import { act, cleanup, renderHook, waitFor } from '@testing-library/react';
import type { DragEvent } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { useSettingsStore } from '../../settings/ui/settingsStore.ts';
import * as toasts from '../../settings/ui/useToast.ts';
import type { ActionItem } from '../common/actionChannels.ts';
import { useNoteStore } from './noteStore.ts';
import { useActionProcessing } from './useActionProcessing.ts';
import { describeNote, type EmbeddedChatOptions, useEmbeddedChat } from './useEmbeddedChat.ts';
import { useFolderManagement } from './useFolderManagement.ts';
import { useNoteDragAndDrop } from './useNoteDragAndDrop.ts';
import { useNotesOnboarding } from './useNotesOnboarding.ts';

// The function and the hook share one mock, so a toast is counted whichever way the code got hold
// of it. Vitest moves this call above the imports, which is why the mock is made inside the
// factory.
vi.mock('../../settings/ui/useToast.ts', () => {
  const toast = vi.fn();
  return { toast, useToast: () => ({ toast }) };
});

// The stores live as long as the module, so what one test chose would otherwise still be chosen in
// the next.
beforeEach(() => {
  localStorage.clear();
  useNoteStore.setState(useNoteStore.getInitialState());
  useSettingsStore.setState({ cleanupModel: 'small', chatAgentModel: 'small', chatAgentMode: 'local' });
});
// Runs after a failed test too, so fake timers can't leak into the next one. Clearing the mocks
// also sets the number of toasts back to zero, which the test that counts them needs.
afterEach(() => {
  cleanup();
  vi.clearAllMocks();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const folders = [
  { id: 1, name: 'Personal', is_default: 1 },
  { id: 2, name: 'Meetings', is_default: 1 },
  { id: 3, name: 'Work', is_default: 0 },
];
/**
 * The notes by folder id. Folder 2 is empty, so that opening it leaves no note to choose.
 */
const notes: Record<number, object[]> = { 1: [{ id: 10 }, { id: 11 }], 2: [], 3: [{ id: 30 }] };
const active = () => {
  const { activeFolderId, activeNoteId } = useNoteStore.getState();
  return [activeFolderId, activeNoteId];
};

/**
 * Renders the hook over a stubbed bridge and waits until loading has ended. `answers` is spread
 * last, so a test can replace the usual ones.
 */
async function openFolders(answers: Record<string, unknown> = {}) {
  const bridge = stubBridge({
    getFolders: folders,
    getFolderNoteCounts: [{ folder_id: 1, count: 2 }],
    getNotes: async (_: unknown, _limit: number, folder: number) => notes[folder],
    ...answers,
  });
  const { result } = renderHook(() => useFolderManagement());
  await waitFor(() => expect(result.current.isLoading).toBe(false));
  return { result, ...bridge };
}

test('the folder that was chosen elsewhere is open, else the usual one, and a note in it', async () => {
  // No folder has the id 99, so folder 1 opens with the first of its notes, 10.
  useNoteStore.setState({ activeFolderId: 99 });
  const { result } = await openFolders();
  expect(result.current).toMatchObject({ folders, folderCounts: { 1: 2 } });
  expect(active()).toEqual([1, 10]);
  // The async `act` also lets the promise of `getNotes` settle before the note is looked at.
  await act(async () => useNoteStore.setState({ activeFolderId: 3 }));
  expect(active()).toEqual([3, 30]);
  await act(async () => useNoteStore.setState({ activeFolderId: 2 }));
  expect(active()).toEqual([2, null]);

  cleanup();
  // Note 11 isn't the first in its folder, so finding it still active shows that a valid choice
  // survives a new mount.
  useNoteStore.setState({ activeFolderId: 1, activeNoteId: 11 });
  await openFolders();
  expect(active()).toEqual([1, 11]);
  cleanup();
  expect((await openFolders({ getFolders: new Error('gone') })).result.current.folders).toEqual([]);
});

test('a folder is made, renamed and deleted, and people hear why not', async () => {
  const { result, answers, calls } = await openFolders({
    createFolder: { success: true, folder: { id: 3 } },
    renameFolder: { success: false, error: 'Taken' },
    deleteFolder: { success: true },
  });
  // Takes the calls out of the log while reading them, so each check sees only what came since the
  // last one. The calls that load folders and notes are filtered out.
  const sent = () => calls.splice(0).filter(([member]) => /(create|rename|delete)Folder/.test(member));
  // Each step has an `act` of its own, because `handleCreateFolder` must be read from the render
  // that already knows the new name.
  const create = async (name: string) => {
    act(() => result.current.setIsCreatingFolder(true));
    act(() => result.current.setNewFolderName(name));
    await act(() => result.current.handleCreateFolder());
    expect(result.current).toMatchObject({ isCreatingFolder: false, newFolderName: '' });
  };
  // A blank name sends nothing, yet the form is closed and emptied.
  await create('  ');
  expect(sent()).toEqual([]);
  await create(' Work ');
  expect(sent()).toEqual([['createFolder', 'Work']]);
  // The new folder is opened at once, with its first note.
  expect(active()).toEqual([3, 30]);

  act(() => result.current.setRenamingFolderId(3));
  act(() => result.current.setRenameValue('Personal'));
  await act(() => result.current.handleConfirmRename());
  expect(sent()).toEqual([['renameFolder', 3, 'Personal']]);
  expect(toasts.toast).toHaveBeenCalledWith(
    expect.objectContaining({ description: 'Taken', variant: 'destructive' }),
  );

  // Changed before the deletion, so that folders loaded afterwards lack number 3. The view then
  // goes back to folder 1 and note 10.
  answers.getFolders = folders.slice(0, 2);
  await act(() => result.current.handleDeleteFolder(3));
  expect(active()).toEqual([1, 10]);
});

/** What a browser gives the handlers of a drag. */
const dragOf = (data: Record<string, string> = {}) => {
  const dataTransfer = {
    setData: (format: string, value: string) => (data[format] = value),
    getData: (format: string) => data[format] ?? '',
    setDragImage: vi.fn(),
  };
  return { event: { dataTransfer, preventDefault: vi.fn() } as unknown as DragEvent, dataTransfer };
};

test('a note is dragged into another folder, but not among the meetings', async () => {
  vi.useFakeTimers();
  const onMoveToFolder = vi.fn();
  const { result } = renderHook(() => useNoteDragAndDrop({ onMoveToFolder, currentFolderId: 1 }));
  const { event, dataTransfer } = dragOf();
  // Fetches the handlers anew at each use, so they belong to the latest render.
  const on = (id: number, name: string) => result.current.folderDropHandlers(id, name);
  const work = () => on(3, 'Work');
  act(() => result.current.noteDragHandlers(10, 'A title with thirty letters in').onDragStart(event));
  // The title has 30 characters; the picture under the pointer shows the first 24 and an ellipsis.
  expect(dataTransfer.setDragImage.mock.calls[0]?.[0].textContent).toBe('A title with thirty lett…');
  expect(result.current.dragState.draggingNoteId).toBe(10);

  // The note is already in folder 1, and nothing may be dropped into Meetings. Neither is
  // highlighted, and a drop there moves nothing.
  for (const closed of [on(1, 'Personal'), on(2, 'Meetings')]) {
    act(() => closed.onDragEnter(event));
    expect(result.current.dragState.dragOverFolderId).toBeNull();
    await act(() => closed.onDrop(event));
  }
  expect(onMoveToFolder).not.toHaveBeenCalled();

  act(() => work().onDragEnter(event));
  // A browser reports entering an inner element before leaving the outer one. After two enters and
  // one leave the pointer is still over the folder, so the highlight has to stay.
  act(() => work().onDragEnter(event)); // an element inside
  act(() => work().onDragLeave());
  expect(result.current.dragState.dragOverFolderId).toBe(3);
  // An empty id must be ignored and not read as a number, since Number('') is 0. Only the second
  // drop moves the note.
  await act(() => work().onDrop(dragOf({ 'application/x-note-id': '' }).event));
  await act(() => work().onDrop(event));
  expect(onMoveToFolder.mock.calls).toEqual([[10, 3]]);
  const landed = { draggingNoteId: null, dragOverFolderId: null, dropSuccessFolderId: 3 };
  expect(result.current.dragState).toEqual(landed);

  // The second drop comes 500 ms after the first. Another 500 ms later the first one's timer would
  // be 1000 ms old, but it must not clear the mark of folder 4. That mark is gone 800 ms after its
  // own drop.
  act(() => vi.advanceTimersByTime(500));
  await act(() => on(4, 'Home').onDrop(event));
  act(() => vi.advanceTimersByTime(500));
  expect(result.current.dragState.dropSuccessFolderId).toBe(4);
  act(() => vi.advanceTimersByTime(300));
  expect(result.current.dragState.dropSuccessFolderId).toBeNull();
});

test('a language model works on a note, unless it is told to stop', async () => {
  const action = { name: 'Tidy', prompt: 'Tidy this' } as ActionItem;
  const { result: view } = renderHook(() => useActionProcessing(10));
  // Held open so that the action can be cancelled while the model is still at work.
  const answer = Promise.withResolvers<object>();
  const { calls } = stubBridge({ processLocalReasoning: () => answer.promise });
  useSettingsStore.setState({ cleanupMode: 'local' });
  act(() => view.current.runAction(action, 'text', 'hash'));
  expect(view.current).toMatchObject({ state: 'processing', actionName: 'Tidy' });
  act(() => view.current.cancel());
  // The answer arrives after the cancelling: the run is no longer the current one, so nothing is
  // saved and the state stays idle.
  await act(async () => answer.resolve({ success: true, text: 'late' }));
  // The model was asked, yet `calls` is empty: an answer given as a function isn't recorded there.
  // The plain answers further down are.
  expect([view.current.state, calls]).toEqual(['idle', []]);

  // The promise is already resolved, so this run gets the same text at once and saves it.
  await act(async () => view.current.runAction(action, 'text', 'hash'));
  const enhanced = {
    enhanced_content: 'late',
    enhancement_prompt: 'Tidy this',
    enhanced_at_content_hash: 'hash',
  };
  expect([view.current.state, calls]).toEqual(['success', [['updateNote', 10, enhanced]]]);

  const { calls: failed } = stubBridge({ processLocalReasoning: { success: false, error: 'No memory' } });
  await act(async () => view.current.runAction(action, 'long '.repeat(1000), 'hash'));
  expect(view.current.state).toBe('error');
  // The text has 5 × 1000 = 5000 characters, and the token limit grows with it so that the end
  // isn't cut off.
  expect(failed[0]?.at(-1)).toMatchObject({ maxTokens: 5000 });
  expect(toasts.toast).toHaveBeenLastCalledWith(expect.objectContaining({ description: 'No memory' }));
  useSettingsStore.setState({ cleanupModel: '' });
  await act(async () => view.current.runAction(action, 'text', 'hash'));
  // One toast for the failure and one for the missing model, which stops the action before it
  // starts.
  expect(toasts.toast).toHaveBeenCalledTimes(2);
});

const note: EmbeddedChatOptions = { noteId: 10, folderId: null, noteTitle: 'Plan', noteContent: 'Milk' };

test('the model hears what the note says', () => {
  // A null folder and a missing transcript leave no line of their own.
  expect(describeNote(note)).toBe('Note ID: 10\nTitle: Plan\nContent:\nMilk');
  expect(describeNote({ ...note, folderId: 3, noteTranscript: 'Hi' })).toBe(
    'Note ID: 10\nFolder ID: 3\nTitle: Plan\nContent:\nMilk\n\nTranscript:\nHi',
  );
});

test('a chat about a note is kept with it, and a deleted one stays closed', async () => {
  // Conversation 2 is listed first but was deleted, so the chat must pass over it and open 1.
  const kept: Record<number, object> = { 1: { deleted_at: null }, 2: { deleted_at: '2027-01-01' } };
  const { answers, calls } = stubBridge({
    getConversationsForNote: async (id: number) => (id === 10 ? [{ id: 2 }, { id: 1 }] : []),
    getAgentConversation: async (id: number) => kept[id],
    getAgentMessages: [{ id: 5, role: 'user', content: 'Hello' }],
    createAgentConversation: { id: 3 },
    processLocalReasoning: { success: true, text: 'Two litres' },
  });
  const { result, rerender } = renderHook(useEmbeddedChat, { initialProps: note });
  await waitFor(() => expect(result.current.activeConversationId).toBe(1));
  expect(result.current.messages).toMatchObject([{ role: 'user', content: 'Hello' }]);

  await act(async () => rerender({ ...note, noteId: 11 }));
  expect(result.current).toMatchObject({ messages: [], activeConversationId: null, noteConversations: [] });
  // Empties the very array that the stub writes to; a new one would stay empty.
  calls.length = 0;
  await act(() => result.current.sendMessage('How much?'));
  // The order matters: a conversation is created only with the first message, and the question is
  // stored before the model is asked. The answer follows once it is there.
  expect(calls).toEqual([
    ['createAgentConversation', 'Note: Plan', 11],
    ['addAgentMessage', 3, 'user', 'How much?'],
    [
      ...['processLocalReasoning', 'How much?', 'small', 'Vorlen'],
      expect.objectContaining({ systemPrompt: expect.stringContaining('Content:\nMilk') }),
    ],
    ['addAgentMessage', 3, 'assistant', 'Two litres'],
  ]);
  expect(result.current).toMatchObject({
    agentState: 'idle',
    activeConversationId: 3,
    messages: [{ content: 'How much?' }, { content: 'Two litres', isStreaming: false }],
  });

  const late = Promise.withResolvers<object>();
  // `answers` can be changed while the hook is mounted, as the stub looks them up at each call.
  answers.processLocalReasoning = () => late.promise;
  await act(async () => void result.current.sendMessage('And bread?'));
  expect(result.current.agentState).toBe('thinking');
  // Changing the note while the model thinks ends the waiting, and the late answer must not appear
  // under note 12.
  await act(async () => rerender({ ...note, noteId: 12 }));
  await act(async () => late.resolve({ success: true, text: 'for another note' }));
  expect(result.current).toMatchObject({ agentState: 'idle', messages: [] });
});

test('a conversation that loads too late does not come to the next note', async () => {
  // Keeps the messages of note 10 on their way until note 11 is open.
  const loading = Promise.withResolvers<object[]>();
  const { calls } = stubBridge({
    getConversationsForNote: async (id: number) => (id === 10 ? [{ id: 1 }] : []),
    getAgentConversation: { deleted_at: null },
    getAgentMessages: () => loading.promise,
    createAgentConversation: { id: 3 },
    processLocalReasoning: { success: true, text: 'Two litres' },
  });
  const { result, rerender } = renderHook(useEmbeddedChat, { initialProps: note });
  await act(async () => {}); // by now it is asked for
  await act(async () => rerender({ ...note, noteId: 11 }));
  await act(async () => loading.resolve([{ id: 5, role: 'user', content: 'Hello' }]));
  expect(result.current).toMatchObject({ messages: [], activeConversationId: null });
  await act(() => result.current.sendMessage('How much?'));
  // The question goes into the new conversation 3. Had the late load set the active conversation,
  // it would have landed in number 1, which belongs to note 10.
  expect(calls).toContainEqual(['addAgentMessage', 3, 'user', 'How much?']);
});

test('people are shown once what notes are for', () => {
  // Overrides the model set before each test, so that none is configured at first.
  useSettingsStore.setState({ useCleanupModel: true, cleanupModel: '' });
  const { result } = renderHook(() => useNotesOnboarding());
  expect(result.current).toMatchObject({ isComplete: false, isLLMConfigured: false });
  act(() => result.current.complete());
  // The hook follows the settings store, so the model counts without a new mount.
  act(() => useSettingsStore.setState({ cleanupModel: 'small' }));
  expect(result.current).toMatchObject({ isComplete: true, isLLMConfigured: true });
  // Completion is written to localStorage under both keys, which is how it outlasts the view.
  expect(localStorage).toMatchObject({ notesOnboardingComplete: 'true', uploadSetupComplete: 'true' });
});
