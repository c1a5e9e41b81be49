/*
 * Keeps what the preview shows in a store that events from the main process change. followPreview
 * subscribes and then reports that it is ready, which the main process waits for before it sends
 * the first text. A finished text starts a timer that asks the main process to hide the window;
 * the store becomes 'hidden' only when the hide event comes back. The timers belong to the module,
 * so the event handlers and copyPreviewText work on the same ones.
 */
import { create } from 'zustand';

const HIDES_AFTER_MS = 4000;
const SAYS_COPIED_MS = 1400;

export interface Preview {
  phase: 'hidden' | 'listening' | 'live' | 'cleanup' | 'final';
  text: string;
  isCopied: boolean;
  /** Each one begins anew to tell how long the window stays. */
  countdown: number;
}

/** What the window shows of the text that is being said. */
export const usePreview = create<Preview>(() => ({
  phase: 'hidden',
  text: '',
  isCopied: false,
  countdown: 0,
}));
const { getState, setState } = usePreview;

let hiding: ReturnType<typeof setTimeout> | undefined;
let copied: ReturnType<typeof setTimeout> | undefined;

const askToHide = () => void globalThis.bridge.hideDictationPreview();

function hideLater(): void {
  // Without this an earlier timer would still fire and cut the new time short.
  clearTimeout(hiding);
  hiding = setTimeout(askToHide, HIDES_AFTER_MS);
}

function showFinalText(candidate: string): void {
  const text = candidate.trim();
  // With nothing to show, the phase stays as it is until the hide event arrives.
  if (!text) {
    askToHide();
    return;
  }
  const { phase, countdown } = getState();
  setState({ phase: 'final', text, isCopied: false, countdown: countdown + (phase === 'final' ? 0 : 1) });
  hideLater();
}

/** Lets the main process say what is shown. */
export function followPreview(): () => void {
  const { bridge } = globalThis;
  if (!bridge) return () => {};
  const subscriptions = [
    bridge.onPreviewText((said) => {
      // A timer left by the previous text would otherwise hide the new one.
      clearTimeout(hiding);
      const text = said.trim();
      setState({ phase: text ? 'live' : 'listening', text, isCopied: false });
    }),
    bridge.onPreviewAppend((said) => {
      // Late pieces don't change a finished text. During 'cleanup' the text still grows but the
      // phase stays: 'one' and ' two ' become 'one two'.
      const { phase, text } = getState();
      if (!said.trim() || phase === 'final') return;
      setState({
        phase: phase === 'cleanup' ? phase : 'live',
        text: `${text} ${said.trim()}`.trim(),
      });
    }),
    bridge.onPreviewHold(({ showCleanup }) => {
      // Stopped before the phase is looked at, so a text that is already final loses its timer
      // too.
      clearTimeout(hiding);
      setState({ isCopied: false });
      const { phase, text } = getState();
      if (phase === 'final') return; // it stays until somebody closes it
      if (showCleanup) setState({ phase: 'cleanup' });
      else showFinalText(text);
    }),
    bridge.onPreviewResult(({ text }) => showFinalText(text)),
    bridge.onPreviewHide(() => {
      clearTimeout(hiding);
      setState({ phase: 'hidden', text: '', isCopied: false });
    }),
  ];
  // Comes after the subscriptions: what is sent in answer to it needs a listener.
  void bridge.transcriptionPreviewReady();
  return () => {
    clearTimeout(hiding);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

export async function copyPreviewText(): Promise<void> {
  const { text } = getState();
  try {
    await globalThis.bridge.writeClipboard(text).catch(() => navigator.clipboard.writeText(text));
  } catch {
    return setState({ isCopied: false });
  }
  clearTimeout(copied);
  copied = setTimeout(() => setState({ isCopied: false }), SAYS_COPIED_MS);
  // Read again, because the phase may have changed while the clipboard was being written. Only a
  // final text has a timer to start anew; the raised countdown restarts the bar with it.
  const { phase, countdown } = getState();
  setState({ isCopied: true });
  if (phase !== 'final') return;
  setState({ countdown: countdown + 1 });
  hideLater();
}
