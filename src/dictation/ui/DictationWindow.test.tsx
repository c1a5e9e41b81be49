// @vitest-environment happy-dom
import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubBridge } from '../../../test/bridge.ts';
import { DictationWindow } from './DictationWindow.tsx';

/**
 * The mocked hook hands out this same object at each render, so a test changes it in place and
 * renders again to play another state of the recording.
 */
const dictation = { isRecording: false, isProcessing: false, audioLevel: 0, cancelRecording: vi.fn() };
vi.mock('./useAudioRecording.ts', () => ({ useAudioRecording: () => dictation }));

let asked: string[] = [];
let { listeners } = stubBridge();

beforeEach(() => {
  vi.useFakeTimers();
  ({ listeners } = stubBridge({
    showDictationPanel: async () => asked.push('show'),
    hideDictationPanel: async () => asked.push('hide'),
  }));
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** What the page asks for its panel when something happens, and whether it then draws the capsule. */
function after(event: () => void) {
  // Only what is asked from here on counts. Hiding waits for two animation frames, one after the
  // other, which the 100 ms of fake time cover.
  asked = [];
  act(event);
  act(() => vi.advanceTimersByTime(100));
  return [asked, screen.queryByRole('status') !== null];
}

/**
 * A browser sends `storage` only to the other windows of an origin, so a write from this one needs
 * the event sent by hand.
 */
function otherWindowHides(hideCapsule: boolean) {
  localStorage.setItem('hideCapsule', String(hideCapsule));
  window.dispatchEvent(new StorageEvent('storage', { key: 'hideCapsule' }));
}

it('the panel is there as long as a dictation, unless its user hides the capsule', () => {
  const { rerender } = render(<DictationWindow />);
  const go = (state: Partial<typeof dictation>) => () => {
    Object.assign(dictation, state);
    rerender(<DictationWindow />);
  };
  expect(after(() => {})).toEqual([['hide'], false]);
  expect(after(go({ isRecording: true }))).toEqual([['show'], true]);
  expect(after(() => otherWindowHides(true))).toEqual([['hide'], false]);
  expect(after(() => otherWindowHides(false))).toEqual([['show'], true]);
  // The main process has hidden it before the computer slept.
  expect(after(() => listeners.onSystemResumed?.())).toEqual([['show'], true]);
  // The capsule stays, yet the panel is asked for again, since the effect runs anew when the shown
  // phase changes.
  expect(after(go({ isRecording: false, isProcessing: true }))).toEqual([['show'], true]);
  // A press too short to record has hidden it meanwhile.
  expect(after(go({ isRecording: true, isProcessing: false }))).toEqual([['show'], true]);
  // No phase is left: the capsule first tells that it is gone, and only then do the two frames
  // before hiding begin.
  expect(after(go({ isRecording: false }))).toEqual([['hide'], false]);
});
