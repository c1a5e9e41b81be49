/*
 * Reads and changes the rows of the actions table, each call running under the 'notes' scope with
 * its own error text. Input that breaks a rule is answered with a refusal as the return value,
 * before anything is written. Creating and updating hand back the row as the database stored it,
 * so callers see its defaults without a second query.
 */
import { refuse } from '../bridge/outcome.ts';
import { ACTION_CHANGES, type ActionItem, type ActionUpdates } from './common/actionChannels.ts';
import type { Database } from './database.ts';

/** What a language model may be asked to make of a note. */
export function actionRecords(database: Database) {
  const { run } = database.withScope('notes');
  return {
    getActions: (): ActionItem[] =>
      run(
        'Error getting actions',
        (sql) =>
          sql.all`SELECT * FROM actions ORDER BY sort_order, created_at, id` as unknown as ActionItem[],
      ),

    getAction: (id: number): ActionItem | null =>
      run(
        'Error getting action',
        (sql) => (sql.get`SELECT * FROM actions WHERE id = ${id}` as ActionItem | undefined) ?? null,
      ),

    createAction: (name?: string, description?: string, prompt?: string, icon?: string) =>
      run('Error creating action', (sql) => {
        // A missing text passes through as undefined and then takes the default, so missing and
        // blank both end as ''.
        const [title = '', details = '', order = ''] = [name, description, prompt].map((text) =>
          text?.trim(),
        );
        if (!title) return refuse('Action name is required');
        if (!order) return refuse('Action prompt is required');
        // The new row goes last: after a highest sort_order of 4 it gets 5, in an empty table 1.
        // An empty icon counts as none.
        const action = sql.get`INSERT INTO actions (name, description, prompt, icon, sort_order)
            VALUES (${title}, ${details}, ${order}, ${icon || 'sparkles'},
              (SELECT coalesce(max(sort_order), 0) + 1 FROM actions))
            RETURNING *`;
        return { success: true as const, action: action as unknown as ActionItem };
      }),

    updateAction: (id: number, updates: ActionUpdates): { success: boolean; action?: ActionItem } =>
      run('Error updating action', (_, connection) => {
        // Column names go into the SQL text itself, so they come from this fixed list and not from
        // the keys of updates. A null is still a change; undefined is not.
        const columns = ACTION_CHANGES.filter((column) => updates[column] !== undefined);
        if (!columns.length) return { success: false };
        const assignments = columns.map((column) => `${column} = ?`).join(', ');
        // Values are bound in the order of columns, with the id last. When no row has that id, the
        // result is empty and action stays undefined.
        const [action] = connection
          .prepare(
            `UPDATE actions SET ${assignments}, updated_at = CURRENT_TIMESTAMP WHERE id = ? RETURNING *`,
          )
          .all(...columns.map((column) => updates[column] as string | number), id);
        return { success: true, action: action as unknown as ActionItem | undefined };
      }),

    deleteAction: (id: number) =>
      run('Error deleting action', (sql) => {
        const action = sql.get`SELECT is_builtin FROM actions WHERE id = ${id}`;
        if (!action) return refuse('Action not found');
        if (action.is_builtin) return refuse('Cannot delete built-in actions');
        sql.run`DELETE FROM actions WHERE id = ${id}`;
        return { success: true as const, id };
      }),
  };
}
