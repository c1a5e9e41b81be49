// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, renderHook, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { AlertDialogBox, ConfirmDialogBox } from './DialogBoxes.tsx';
import { useDialogs } from './useDialogs.ts';
import { useLocalStorage } from './useLocalStorage.ts';

// The storage tests share one key, so a value left by one would be the starting value of the next.
beforeEach(() => localStorage.clear());
// One test replaces `localStorage` with undefined; it must be back before the next `clear`.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/**
 * Plays the owner: the hook keeps the state and both boxes stay mounted. The hide functions fit
 * `onOpenChange` because the boxes only call it with false.
 */
function View({ onConfirm }: { onConfirm: () => void }) {
  const { confirmDialog, alertDialog, ...dialogs } = useDialogs();
  return (
    <>
      <ConfirmDialogBox {...confirmDialog} onOpenChange={dialogs.hideConfirmDialog} />
      <AlertDialogBox {...alertDialog} onOk={() => {}} onOpenChange={dialogs.hideAlertDialog} />
      <button type="button" onClick={() => dialogs.showConfirmDialog({ title: 'Delete?', onConfirm })}>
        ask
      </button>
      <button
        type="button"
        onClick={() => dialogs.showAlertDialog({ title: 'Taken', description: 'Choose another.' })}
      >
        tell
      </button>
      <button type="button" onClick={() => dialogs.showAlertDialog({ title: 'Done' })}>
        tell more
      </button>
    </>
  );
}

const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));
/**
 * The `open` attribute outlasts the fade, so a box counts as open while it isn't inert.
 */
const openDialog = () => document.querySelector('dialog:not([inert])');

it('a confirmation runs its action and closes; cancelling only closes', () => {
  const onConfirm = vi.fn();
  render(<View onConfirm={onConfirm} />);
  press('ask');
  expect(openDialog()?.textContent).toBe('Delete?CancelConfirm');
  press('Cancel');
  expect(openDialog()).toBeNull();
  expect(onConfirm).not.toHaveBeenCalled();
  press('ask');
  press('Confirm');
  expect(openDialog()).toBeNull();
  expect(onConfirm).toHaveBeenCalledOnce();
});

it('an alert keeps its texts while it fades, and the next one has only its own', async () => {
  render(<View onConfirm={() => {}} />);
  press('tell');
  const alert = openDialog();
  // Stands for the Escape key; it must be cancelable, or the handler's `preventDefault` would do
  // nothing.
  fireEvent(alert as Element, new Event('cancel', { cancelable: true }));
  expect(openDialog()).toBeNull();
  expect(alert?.textContent).toBe('TakenChoose another.OK');
  press('tell more');
  // The description of the first alert must not linger under the new title.
  expect(openDialog()?.textContent).toBe('DoneOK');
  fireEvent(alert as Element, new Event('cancel', { cancelable: true }));
  // The timers are real here, so the test waits out the fade until the element is closed.
  await vi.waitFor(() => expect(alert?.hasAttribute('open')).toBe(false));
});

const flag = {
  serialize: String,
  deserialize(text: string) {
    if (text === 'broken') throw new Error(text);
    return text === 'true';
  },
};
const openFlag = () => renderHook(() => useLocalStorage('flag', false, flag)).result;

it('a stored value outlasts its view', () => {
  const first = openFlag();
  expect(localStorage.getItem('flag')).toBe('false');
  // All three calls run before a render: true, then false, then true again. That comes out only if
  // each updater gets the result of the call before it.
  act(() => {
    first.current[1](true);
    first.current[1]((before) => !before);
    first.current[1]((before) => !before);
  });
  expect([first.current[0], openFlag().current[0]]).toEqual([true, true]);
  // Removing the entry brings back the default without writing it again.
  act(() => first.current[2]());
  expect([first.current[0], localStorage.getItem('flag')]).toEqual([false, null]);
});

it('a view goes on with what it has when the storage refuses', () => {
  localStorage.setItem('flag', 'broken');
  const view = openFlag();
  // An entry that can't be read gives the default and is left as it was.
  expect([view.current[0], localStorage.getItem('flag')]).toEqual([false, 'broken']);
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Taken away only after the first read, so that it is the write that fails.
  vi.stubGlobal('localStorage', undefined);
  act(() => view.current[1](true));
  expect(view.current[0]).toBe(false);
  expect(report).toHaveBeenCalledWith(expect.stringContaining('flag'), expect.any(Error));
});
