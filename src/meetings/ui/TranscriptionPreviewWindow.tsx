/*
 * Draws the preview store as a card and tells the main process how much height that card needs.
 * Mounting starts followPreview, which fills the store from events, and each change of the store
 * draws the card anew. The card is mounted only while the phase isn't 'hidden', so the observer of
 * its size begins and ends with it. Copying is done in the page, but closing only asks the main
 * process, whose hide event then empties the store.
 */
import { Check, Copy, X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { copyPreviewText, followPreview, type Preview, usePreview } from './preview.ts';
import './transcriptionPreview.css';

/**
 * The width is the same in each request; only the height follows the text.
 */
const WINDOW_WIDTH = 420;
const SPACE_AROUND = 16;

/** Shows a text while it is being said. */
export default function TranscriptionPreviewWindow() {
  const preview = usePreview();
  const card = useRef<HTMLElement>(null);
  const isVisible = preview.phase !== 'hidden';

  // What followPreview returns ends its subscriptions, so it can be the effect itself.
  useEffect(followPreview, []);
  // It runs again when the card appears, because a card that comes back is a new element and the
  // old observer doesn't know it.
  useEffect(() => {
    const element = card.current;
    if (!isVisible || !element) return;
    const observer = new ResizeObserver(() => {
      // Rounded up so that no part of a pixel is cut off: a card of 290.4 needs 291 + 16 = 307.
      // That is asked for when innerHeight is 304, but not when it is 307 or more, so the page
      // never asks for a smaller window.
      const height = Math.ceil(element.getBoundingClientRect().height) + SPACE_AROUND;
      if (height > innerHeight)
        void globalThis.bridge?.resizeTranscriptionPreviewWindow(WINDOW_WIDTH, height);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, [isVisible]);

  return (
    <main className="meeting-notification-window preview-window">
      {isVisible && (
        <PreviewCard
          ref={card}
          {...preview}
          onCopy={copyPreviewText}
          onClose={() => void globalThis.bridge?.dismissDictationPreview()}
        />
      )}
    </main>
  );
}

interface PreviewCardProps extends Preview {
  ref?: React.Ref<HTMLElement>;
  onCopy(): void;
  onClose(): void;
}

/**
 * The countdown is the key of the bar at the bottom: a new number mounts a new element, which
 * starts from its beginning.
 */
export function PreviewCard({ ref, phase, text, isCopied, countdown, onCopy, onClose }: PreviewCardProps) {
  const { t } = useTranslation();
  // 'listening' and 'live' share one label; they differ in whether there is text yet.
  const label = phase === 'final' ? 'ready' : phase === 'cleanup' ? 'polishing' : 'listening';
  return (
    <section
      ref={ref}
      className="preview-card"
      data-phase={phase}
      onPointerEnter={() => void globalThis.bridge?.setNotificationInteractivity(true)}
      onPointerLeave={() => void globalThis.bridge?.setNotificationInteractivity(false)}
    >
      <header>
        {phase === 'final' && <Check className="preview-mark" size={14} />}
        {phase === 'cleanup' && <Bars />}
        {(phase === 'listening' || phase === 'live') && <i className="preview-dot" />}
        <span className="preview-label">{t(`transcriptionPreview.${label}`)}</span>
        {text && (
          <button
            type="button"
            className="preview-copy"
            data-copied={isCopied || undefined}
            onClick={() => void onCopy()}
          >
            {isCopied ? <Check size={12} /> : <Copy size={12} />}
            {t(`transcriptionPreview.${isCopied ? 'copied' : 'copy'}`)}
          </button>
        )}
        <button
          type="button"
          className="preview-close"
          aria-label={t('windowControls.close')}
          onClick={onClose}
        >
          <X size={12} />
        </button>
      </header>
      {text && <PreviewText text={text} />}
      {phase === 'listening' && (
        <p className="preview-waiting">
          <Bars />
          {t('transcriptionPreview.waitingForInput')}
        </p>
      )}
      {phase === 'final' && <i key={countdown} className="preview-countdown" />}
    </section>
  );
}

/** What was said last is always in sight. */
function PreviewText({ text }: { text: string }) {
  const box = useRef<HTMLDivElement>(null);
  const [isOverflowing, setIsOverflowing] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each text
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    // Done before the browser paints, so new text isn't seen first at the old scroll position.
    element.scrollTop = element.scrollHeight;
    // Two pixels of difference don't count: with a clientHeight of 100, a scrollHeight of 102 fits
    // and 103 overflows.
    setIsOverflowing(element.scrollHeight > element.clientHeight + 2);
  }, [text]);
  return (
    <div className="preview-text" data-overflowing={isOverflowing || undefined}>
      <div ref={box} className="preview-text-scroll">
        {text}
      </div>
    </div>
  );
}

const Bars = () => (
  <span className="preview-bars" aria-hidden="true">
    <i />
    <i />
    <i />
  </span>
);
