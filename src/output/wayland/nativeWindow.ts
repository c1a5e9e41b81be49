/** A window that the X server doesn't know. */
export interface NativeWindow {
  /** Its desktop's own name for it, which no other window has. */
  id: string;
  /** Its class, or its program. */
  name: string;
  /** The desktop's own, behind all others: what is pasted there becomes a file. */
  isBackground?: boolean;
}
