/*
 * Shows message boxes and file dialogs by handing them to the desktop host, with windows replaced
 * by their ids. The one blocking message box runs in a separate Python process instead and is
 * answered through its output.
 */
import { spawnSync } from 'node:child_process';
import { debugLogger } from '../../base/debugLogger.ts';
import type { FileDialog, MessageBox, ShellDialogs, ShellWindow } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createDialogs(host: HostConnection, environment = process.env): ShellDialogs {
  const chooseFiles = async (
    kind: 'open' | 'folder' | 'save',
    dialog: FileDialog & Record<string, unknown>,
  ) => {
    const { parent, filters = [], ...rest } = dialog;
    return await host.call<string[]>('dialogs.chooseFiles', { ...rest, kind, parent: idOf(parent), filters });
  };
  return {
    showMessage: (box) => host.call('dialogs.showMessage', { box: complete(box), parent: idOf(box.parent) }),

    // The host may be dead, and this process is: a program of its own shows the box.
    showMessageAndWait(box) {
      const { cancelButton, ...rest } = complete(box);
      // Blocks this process until the box is answered. The box has no parent, since complete()
      // takes it out.
      const shown = spawnSync('/usr/bin/python3', ['-Es', '-m', 'host.dialogs'], {
        cwd: import.meta.dirname,
        env: environment,
        input: JSON.stringify({ ...rest, cancelButton }),
        encoding: 'utf8',
      });
      // If the program failed, was killed or never started, the status isn't 0, and the box counts
      // as cancelled.
      if (shown.status === 0) return Number(shown.stdout);
      debugLogger.error(
        'A message could not be shown',
        { message: box.message, error: shown.stderr },
        'shell',
      );
      return cancelButton;
    },

    openFiles: (dialog) => chooseFiles('open', { ...dialog }),
    // An empty list becomes undefined here.
    openFolder: async (dialog) => (await chooseFiles('folder', { ...dialog }))[0],
    saveFile: async (dialog) => (await chooseFiles('save', { ...dialog }))[0],
  };
}

/** A window may be gone by the time there is something to say. */
const idOf = (window?: ShellWindow) => (window?.isDestroyed() ? undefined : window?.id);

function complete({ parent: _, ...box }: MessageBox) {
  const buttons = box.buttons ?? ['OK'];
  // Three buttons without a `cancelButton` give 2, the last one; no buttons give a lone OK with 0.
  // `buttons` comes last so that an undefined one in the box can't replace the default.
  return { kind: 'info', defaultButton: 0, cancelButton: buttons.length - 1, ...box, buttons };
}
