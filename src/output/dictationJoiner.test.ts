/*
 * Checks when a dictated text gets a blank before it: first by the characters on both sides of the
 * seam, then by what the focused window tells of input since the last paste.
 */
import { expect, test, vi } from 'vitest';
import { DictationJoiner, partFrom } from './dictationJoiner.ts';
import { classifyTarget, type FocusedWindow } from './pasteTarget.ts';

test.each([
  ['Да.', 'Нет.', 'Да. Нет.'],
  ['раз', ', два', 'раз, два'],
  ['готово', '.', 'готово.'],
  ['в скобках (', 'так', 'в скобках (так'],
  ['Список:\n', 'первое', 'Список:\nпервое'],
  ['раз ', 'два', 'раз два'],
  ['раз', '\nдва', 'раз\nдва'],
  ['Сказал', '«так»', 'Сказал «так»'],
  ['раз', '— два', 'раз — два'],
  ['раз', '', 'раз'],
  ['今日は。', '晴れです。', '今日は。晴れです。'],
])('%j and %j make %j', (before, text, both) => expect(before + partFrom(before, text)).toBe(both));

test.each<
  [string, boolean, { pasted: FocusedWindow; next: FocusedWindow; seconds?: number; isHotkeySeen?: boolean }]
>([
  ['nothing was typed', true, { pasted: { lastInput: '20' }, next: { lastInput: '20' }, seconds: 3600 }],
  ['something was typed', false, { pasted: { lastInput: '20' }, next: { lastInput: '30' } }],
  ['another window has the focus', false, { pasted: { lastInput: '20' }, next: { windowId: '2' } }],
  ['another native window has the focus', false, { pasted: { nativeId: 'a' }, next: { nativeId: 'b' } }],
  ['a window that notices no keys', true, { pasted: { lastInput: '10' }, next: { lastInput: '10' } }],
  ['the same, much later', false, { pasted: { lastInput: '10' }, next: { lastInput: '10' }, seconds: 61 }],
  [
    'a window that notices the hotkey itself',
    true,
    { pasted: { lastInput: '20' }, next: { lastInput: '30' }, isHotkeySeen: true },
  ],
])(
  '%s: a blank comes between: %s',
  async (_, isParted, { pasted, next, seconds = 1, isHotkeySeen = false }) => {
    // The joiner measures pauses by performance.now(), which the fake timers move on: 61 seconds
    // pass the limit of 60 without waiting.
    vi.useFakeTimers();
    const window = { windowId: '1', lastInput: '10', ...classifyTarget([]) };
    // Answers as the window stands right after the paste. With 10 before and 20 now, it noticed
    // the paste key and can tell: 20 at the next text means untouched even after an hour, 30 means
    // something was typed. With 10 both times only the pause decides.
    const joiner = new DictationJoiner(
      async () => ({ ...window, ...pasted }),
      () => isHotkeySeen,
    );
    expect(joiner.join('раз', window)).toBe('раз');
    await joiner.remember('раз', window);
    vi.advanceTimersByTime(seconds * 1000);
    expect(joiner.join('два', { ...window, ...next })).toBe(isParted ? ' два' : 'два');
    vi.useRealTimers();
  },
);
