import { event, type PageSide, request } from '../../bridge/channels.ts';
import type { Failure } from '../../bridge/outcome.ts';

/** What a language model may be asked to make of a note. */
export interface ActionItem {
  id: number;
  name: string;
  description: string;
  prompt: string;
  icon: string;
  is_builtin: 0 | 1;
  sort_order: number;
  /** Of the one that comes with the application: where its name and description are translated. */
  translation_key: string | null;
  created_at: string;
  updated_at: string;
}

/** What may be changed of an action once it is there. */
export const ACTION_CHANGES = ['name', 'description', 'prompt', 'icon', 'sort_order'] as const;
export type ActionUpdates = Partial<Pick<ActionItem, (typeof ACTION_CHANGES)[number]>>;

export const actionChannels = {
  getActions: request<() => ActionItem[]>('db-get-actions'),
  getAction: request<(id: number) => ActionItem | null>('db-get-action', 1),
  createAction: request<
    (
      name: string,
      description: string,
      prompt: string,
      icon?: string,
    ) => { success: true; action: ActionItem } | Failure
  >('db-create-action', 4),
  updateAction: request<(id: number, updates: ActionUpdates) => { success: boolean; action?: ActionItem }>(
    'db-update-action',
    2,
  ),
  deleteAction: request<(id: number) => { success: true; id: number } | Failure>('db-delete-action', 1),
  onActionCreated: event<ActionItem>('action-created'),
  onActionUpdated: event<ActionItem>('action-updated'),
  onActionDeleted: event<{ id: number }>('action-deleted'),
};

declare global {
  interface Bridge extends PageSide<typeof actionChannels> {}
}
