/*
 * Shows modal boxes on the native dialog element: one that asks, one that tells, and the DialogBox
 * that both fill with buttons. Buttons and the Escape key end in `onOpenChange(false)`; the owner
 * then drops `open`, and an effect closes the element after the fade. The owner has to keep the
 * box mounted while it is closed, or there is no fade to see.
 */
import { memo, type ReactNode, useEffect, useId, useRef } from 'react';
import { KitButton } from './KitButton.tsx';
import { pressable } from './pressable.ts';
import { Typography } from './Typography.tsx';
import './dialogBoxes.css';

/** As in the style sheet. */
const FADE_MS = 200;

interface DialogProps {
  open: boolean;
  /** Told of every wish to close; only the owner closes it, by `open`. */
  onOpenChange: (open: boolean) => void;
  title: string;
  description?: string;
}

export interface ConfirmDialogBoxProps extends DialogProps {
  confirmText?: string;
  cancelText?: string;
  onConfirm: () => void;
  variant?: 'default' | 'destructive';
}

export function ConfirmDialogBox({
  confirmText = 'Confirm',
  cancelText = 'Cancel',
  onConfirm,
  variant = 'default',
  ...dialog
}: ConfirmDialogBoxProps) {
  const close = () => dialog.onOpenChange(false);
  // The action runs first and is not awaited; if it throws, `close` is not reached and the box
  // stays open.
  const confirm = () => {
    onConfirm();
    close();
  };
  return (
    <DialogBox {...dialog}>
      <KitButton {...pressable(close)} variant="gray" label={cancelText} />
      <KitButton {...pressable(confirm)} variant="filled" label={confirmText} className={variant} />
    </DialogBox>
  );
}

export interface AlertDialogBoxProps extends DialogProps {
  okText?: string;
  onOk: () => void;
}

export function AlertDialogBox({ okText = 'OK', onOk, ...dialog }: AlertDialogBoxProps) {
  const acknowledge = () => {
    onOk();
    dialog.onOpenChange(false);
  };
  return (
    <DialogBox {...dialog}>
      <KitButton {...pressable(acknowledge)} variant="filled" label={okText} />
    </DialogBox>
  );
}

export interface DialogBoxProps extends DialogProps {
  /** Between the texts and the buttons. */
  content?: ReactNode;
  /** The buttons. */
  children: ReactNode;
}

export function DialogBox({ open, onOpenChange, ...content }: DialogBoxProps) {
  const id = useId();
  const box = useRef<HTMLDialogElement>(null);
  useEffect(() => {
    if (open) return box.current?.showModal();
    // The box is inert at once, but the element stays open for 200 ms so that the fade can be
    // seen. Opening it again sooner clears the timer, which would otherwise close the new dialog.
    const faded = setTimeout(() => box.current?.close(), FADE_MS);
    return () => clearTimeout(faded);
  }, [open]);
  return (
    <dialog
      ref={box}
      className="dialog"
      role="alertdialog"
      inert={!open}
      aria-labelledby={`${id}title`}
      aria-describedby={`${id}description`}
      onCancel={(event) => {
        // Escape would close the element at once, past the fade and the owner; prevented, it
        // becomes a request.
        event.preventDefault();
        onOpenChange(false);
      }}
    >
      <DialogContent id={id} open={open} {...content} />
    </dialog>
  );
}

/**
 * `open` is kept although the content doesn't draw it: the comparison of `memo` reads it.
 */
interface DialogContentProps extends Omit<DialogBoxProps, 'onOpenChange'> {
  id: string;
}

/** While the box fades it shows what it showed: its owner has forgotten the texts by then. */
const DialogContent = memo(
  ({ id, title, description, content, children }: DialogContentProps) => (
    <>
      <Typography as="h2" variant="title3" weight="semibold" id={`${id}title`}>
        {title}
      </Typography>
      {description && (
        <Typography as="p" variant="subheadline1" id={`${id}description`}>
          {description}
        </Typography>
      )}
      {content}
      <div className="dialog-buttons">{children}</div>
    </>
  ),
  (_, { open }) => !open,
);
