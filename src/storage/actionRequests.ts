/*
 * Puts the action records behind their channels and announces each change that took effect, while
 * reads pass straight through. The three overrides must stand after the spread, or the silent
 * record methods would replace them.
 */
import type { Handlers } from '../bridge/channels.ts';
import { actionChannels } from './common/actionChannels.ts';
import type { StorageWorld } from './storageWorld.ts';

export function actionRequests({ databaseManager: { actions }, announce }: StorageWorld) {
  return {
    ...actions,
    createAction(name, description, prompt, icon) {
      const created = actions.createAction(name, description, prompt, icon);
      if (created.success) announce(actionChannels.onActionCreated, created.action);
      return created;
    },
    updateAction(id, updates) {
      const updated = actions.updateAction(id, updates);
      // The row is tested, not success, which is also true when no action has that id.
      if (updated.action) announce(actionChannels.onActionUpdated, updated.action);
      return updated;
    },
    deleteAction(id) {
      const deleted = actions.deleteAction(id);
      if (deleted.success) announce(actionChannels.onActionDeleted, { id });
      return deleted;
    },
  } satisfies Handlers<typeof actionChannels>;
}
