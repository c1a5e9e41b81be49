/*
 * Fixes what texts, properties and errors look like once they are cleaned for the statistics. The
 * tables pair an input with the exact result, limits and placeholders included.
 */
import { expect, test } from 'vitest';
import { cleanText, describeError, sanitizeProperties } from './sanitize.ts';

// The last row shows the order of steps: the long address first shrinks to [url], which leaves 30
// characters, and only then does the limit of 29 cut off the final one.
test.each([
  ['see HTTPS://user:pw@example.com/a?b=c now', 'see [url] now'],
  ['mail some.body+x@mail.example.com, or иван@пример.рф', 'mail [email], or [email]'],
  ['/Users/ann/notes.txt, C:\\Users\\ann\\notes.txt', '[path] [path]'],
  ['in /home/ann/notes.txt', 'in /home/ann/notes.txt'],
  ['  two\n\n lines\t', 'two lines'],
  [`see https://example.com/${'x'.repeat(30)} and so on, and so on`, 'see [url] and so on, and so o...'],
])('of "%s" the statistics hear "%s"', (text, told) => {
  expect(cleanText(text, 29)).toBe(told);
});

test('an event tells only what is allowed, in whole numbers and short texts', () => {
  // NaN, null and the object are dropped for their values, the text for its name.
  const told = sanitizeProperties({
    success: true,
    audio_duration_ms: 1234.5,
    model_progress: Number.NaN,
    model: null,
    trigger: { key: 'F8' },
    text: 'what was said',
    error_code: 'timeout error',
    reason: 'x'.repeat(250),
    ready: 'x'.repeat(100),
  });
  expect(told).toEqual({
    success: true,
    audio_duration_ms: 1235,
    error_code: 'TIMEOUT_ERROR',
    reason: `${'x'.repeat(200)}...`,
    ready: `${'x'.repeat(80)}...`,
  });
});

test.each([
  [Object.assign(new Error('of a@example.com'), { code: 'ECONNRESET' }), 'ECONNRESET', 'of [email]'],
  [new TypeError('x is not a function'), 'TYPEERROR', 'x is not a function'],
  ['thrown text', 'UNKNOWN', 'thrown text'],
  [{ message: 7, stack: {} }, 'UNKNOWN', '7'],
  [undefined, 'UNKNOWN', 'Unknown error'],
])('the error %s is told as %s', (error, error_code, safe_message) => {
  // A stack contains paths and positions that differ between machines, so only the form of the
  // hash is checked.
  const stack_hash = expect.stringMatching(/^[\da-f]{16}$/);
  expect(describeError(error)).toEqual({ error_code, safe_message, stack_hash });
});
