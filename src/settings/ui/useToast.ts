import type { ReactNode } from 'react';
import { type Action, toast as library } from 'sonner';
import { isControlPanel } from '../../windows/ui/windowKind.ts';

interface ToastOptions {
  title?: string;
  description?: string;
  action?: Action | ReactNode;
  /** In milliseconds. */
  duration?: number;
  onClose?: () => void;
  variant?: 'default' | 'destructive' | 'success';
}

/** Those that are shown. */
const toasts = new Set<string>();

const show = { default: library, destructive: library.error, success: library.success };

/** Shows a short notice, and answers its id. Only the control panel has a place for it; elsewhere it is over at once. */
export function toast({
  title,
  description,
  action,
  duration,
  onClose,
  variant = 'default',
}: ToastOptions): string {
  if (!isControlPanel(location)) {
    onClose?.();
    return '';
  }
  const close = ({ id }: { id: string | number }) => {
    toasts.delete(String(id));
    onClose?.();
  };
  const id = show[variant](title || description || '', {
    description: title ? description : undefined,
    action,
    duration,
    onAutoClose: close,
    onDismiss: close,
  });
  toasts.add(String(id));
  return String(id);
}

function dismiss(id?: string): void {
  if (id === undefined) {
    toasts.clear();
  } else {
    library.dismiss(id);
    toasts.delete(id);
  }
}

export const useToast = () => ({ toast, dismiss, toastCount: toasts.size });
