/*
 * Ties the open note to the shared store of background actions: status and action name are read
 * from the store, and running or cancelling goes to the same note. A run is not awaited here; how
 * it goes shows through the store.
 */
import { useTranslation } from 'react-i18next';
import type { ActionItem } from '../common/actionChannels.ts';
import {
  cancelAction,
  type RunActionOptions,
  runBackgroundAction,
  selectNoteActionState,
  useActionProcessingStore,
} from './actionProcessingStore.ts';

/** Has a language model work on the open note. */
export function useActionProcessing(noteId: number | null) {
  const { t } = useTranslation();
  const { status, actionName } = useActionProcessingStore(selectNoteActionState(noteId));
  return {
    state: status,
    actionName,
    runAction(action: ActionItem, noteContent: string, contentHash: string, options: RunActionOptions = {}) {
      if (noteId === null) return;
      // The messages are translated here, because t comes from a hook and plain functions outside
      // React can't call one.
      void runBackgroundAction(noteId, noteContent, contentHash, action, options, {
        noModel: t('notes.actions.errors.noModel'),
        actionFailed: t('notes.actions.errors.actionFailed'),
      });
    },
    cancel() {
      if (noteId !== null) cancelAction(noteId);
    },
  };
}
