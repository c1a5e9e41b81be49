/*
 * Reduces event properties and errors to what the statistics may hold. cleanText puts placeholders
 * for web addresses, mail addresses and some user paths, then cuts the text; the functions for
 * properties and errors both build on it. A property passes only if ALLOWED_PROPERTIES lists its
 * name, so a new one needs an entry there.
 */
import { createHash } from 'node:crypto';
import { plainText } from '../base/logText.ts';
import { ALLOWED_PROPERTIES } from './allowedEvents.ts';
import type { EventProperties } from './common/telemetryChannels.ts';

export type CleanProperties = Record<string, string | number | boolean>;

/** In this order: a blank ends an address, and only what is left of the text is cut. */
const REPLACEMENTS: [RegExp, string][] = [
  [/https?:\/\/\S+/gi, '[url]'],
  [/(?<![\p{L}\p{N}._%+-])[\p{L}\p{N}._%+-]+@[\p{L}\p{N}.-]+\.\p{L}{2,}/gu, '[email]'],
  [/\/Users\/[^/\s]+(\/\S*)?/g, '[path]'],
  [/[A-Za-z]:\\Users\\[^\\\s]+(\\\S*)?/g, '[path]'],
  [/\s+/g, ' '],
];

export function cleanText(value: unknown, limit = 200): string {
  let text = plainText(value ?? '');
  for (const [pattern, replacement] of REPLACEMENTS) text = text.replace(pattern, replacement);
  text = text.trim();
  // The dots come on top of the limit: 250 characters under a limit of 200 become 203.
  return text.length > limit ? `${text.slice(0, limit)}...` : text;
}

const cleanCode = (text: string) => text.toUpperCase().replace(/[^A-Z0-9_:-]/g, '_');

function cleanValue(name: string, value: unknown): string | number | boolean | undefined {
  const limit = ALLOWED_PROPERTIES.get(name);
  // The limit doubles as the permission: a name without one is dropped whatever its value,
  // booleans and numbers included.
  if (!limit) return undefined;
  if (typeof value === 'boolean') return value;
  // NaN and the infinities are left out, as JSON would turn them into null.
  if (typeof value === 'number') return Number.isFinite(value) ? Math.round(value) : undefined;
  if (typeof value !== 'string') return undefined;
  const text = cleanText(value, limit);
  return name === 'error_code' ? cleanCode(text) : text;
}

export function sanitizeProperties(properties: EventProperties): CleanProperties {
  const clean: CleanProperties = {};
  for (const [name, value] of Object.entries(properties)) {
    const cleaned = cleanValue(name, value);
    // Compared with undefined on purpose, since false, 0 and an empty text are values to keep.
    if (cleaned !== undefined) clean[name] = cleaned;
  }
  return clean;
}

/** An error as the statistics may know it. The hash tells equal ones without their text. */
export function describeError(error: unknown) {
  // Anything can be thrown. Undefined is read as an empty object, and a thrown string has none of
  // these fields, so the line below takes the string itself as the message.
  const { code, name, message, stack } = (error ?? {}) as Partial<NodeJS.ErrnoException>;
  const text = plainText(message || error || 'Unknown error');
  return {
    error_code: cleanCode(cleanText(code || name || 'UNKNOWN', 80)),
    safe_message: cleanText(text, 180),
    stack_hash: createHash('sha256')
      .update(plainText(stack || text))
      .digest('hex')
      .slice(0, 16),
  };
}
