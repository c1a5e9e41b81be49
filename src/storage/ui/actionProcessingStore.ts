import { create } from 'zustand';
import { TOKEN_LIMITS } from '../../languageModels/common/limits.ts';
import { readInferenceScope } from '../../languageModels/ui/inferenceScopes.ts';
import { reasoningService } from '../../languageModels/ui/reasoningService.ts';
import { toast } from '../../settings/ui/useToast.ts';
import type { ActionItem } from '../common/actionChannels.ts';

export type ActionProcessingStatus = 'idle' | 'processing' | 'success' | 'error';

interface NoteActionState {
  status: ActionProcessingStatus;
  actionName: string | null;
}

export interface RunActionOptions {
  /** In place of the one that the settings name for notes. */
  modelId?: string;
}

/** Already translated. */
export interface ActionTexts {
  noModel: string;
  actionFailed: string;
}

const IDLE: NoteActionState = { status: 'idle', actionName: null };

/** What a language model is making of each note, by the notes' ids. It goes on when the note's view closes. */
export const useActionProcessingStore = create<Record<number, NoteActionState>>()(() => ({}));

export const selectNoteActionState =
  (noteId: number | null) =>
  (state: Record<number, NoteActionState>): NoteActionState =>
    (noteId !== null && state[noteId]) || IDLE;

/** The answer becomes the note's enhanced content. */
export async function runBackgroundAction(
  noteId: number,
  noteContent: string,
  contentHash: string,
  { name, prompt }: ActionItem,
  { modelId = readInferenceScope('noteFormatting').model }: RunActionOptions,
  { noModel, actionFailed }: ActionTexts,
): Promise<void> {
  if (!modelId) return void toast({ title: noModel, variant: 'destructive' });
  const run: NoteActionState = { status: 'processing', actionName: name };
  const show = (state: NoteActionState) => useActionProcessingStore.setState({ [noteId]: state });
  const isCurrent = () => useActionProcessingStore.getState()[noteId] === run; // not cancelled, nor followed by another
  show(run);
  try {
    const enhanced = await reasoningService.processText(noteContent, modelId, null, {
      systemPrompt: prompt,
      scope: 'noteFormatting',
      maxTokens: Math.max(TOKEN_LIMITS.MAX_TOKENS, noteContent.length), // or the end of a long note would be missing
    });
    if (!isCurrent()) return;
    await globalThis.bridge.updateNote(noteId, {
      enhanced_content: enhanced,
      enhancement_prompt: prompt,
      enhanced_at_content_hash: contentHash,
    });
    if (isCurrent()) show({ ...run, status: 'success' });
  } catch (error) {
    if (!isCurrent()) return;
    show({ ...run, status: 'error' });
    toast({ title: actionFailed, description: (error as Error).message, variant: 'destructive' });
  }
}

export const cancelAction = (noteId: number): void => useActionProcessingStore.setState({ [noteId]: IDLE });
