/*
 * Holds the state of a view's confirm and alert dialogs. Showing one replaces its whole state with
 * `open` set, and hiding puts back the closed, empty one.
 */
import { useMemo, useState } from 'react';

export interface ConfirmDialog {
  title: string;
  description?: string;
  confirmText?: string;
  cancelText?: string;
  onConfirm?: () => void;
}

export interface AlertDialog {
  title: string;
  description?: string;
}

const noConfirm = { open: false, title: '', onConfirm() {} };
const noAlert = { open: false, title: '' };

/** What a view's `ConfirmDialogBox` and `AlertDialogBox` show. */
export function useDialogs() {
  const [confirmDialog, setConfirmDialog] = useState<typeof noConfirm & ConfirmDialog>(noConfirm);
  const [alertDialog, setAlertDialog] = useState<typeof noAlert & AlertDialog>(noAlert);
  // State setters keep their identity, so these functions do too and can stand in dependency
  // lists.
  const actions = useMemo(
    () => ({
      // Starting from `noConfirm` gives a dialog without `onConfirm` one that does nothing.
      showConfirmDialog: (dialog: ConfirmDialog) => setConfirmDialog({ ...noConfirm, ...dialog, open: true }),
      showAlertDialog: (dialog: AlertDialog) => setAlertDialog({ ...dialog, open: true }),
      hideConfirmDialog: () => setConfirmDialog(noConfirm),
      hideAlertDialog: () => setAlertDialog(noAlert),
    }),
    [],
  );
  return { confirmDialog, alertDialog, setAlertDialog, ...actions };
}
