/** Errors are written out: JSON alone would show them as `{}`. */
const expandErrors = (_key: string, value: unknown): unknown => {
  if (!(value instanceof Error)) return value;
  const { name, message, stack, cause } = value;
  return Object.assign({ name, message, code: (value as NodeJS.ErrnoException).code, stack, cause }, value);
};

export function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    // An object without a prototype has no text of its own.
    return Object.prototype.toString.call(value);
  }
}

/** A log line's context: a text as it is, anything else as JSON, and what JSON can't hold as plain text. */
export function toLogText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value, expandErrors, 2) ?? plainText(value);
  } catch {
    return plainText(value);
  }
}
