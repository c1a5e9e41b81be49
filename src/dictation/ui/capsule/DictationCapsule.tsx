/*
 * Draws the dictation's state on a canvas and falls back to CSS where WebGL fails. Rendering only
 * stores the latest look in a ref, which a `CapsuleAnimation` reads as it draws, so a new audio
 * level never rebuilds anything. The `build` count ties the rest together: raising it replaces the
 * canvas, stops the old animation, starts another and shows it the current state. Failures raise
 * it after a delay, and so does a new dictation that finds a failed canvas.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { clamp } from '../../../base/common/clamp.ts';
import { logger } from '../../../base/ui/logger.ts';
import { CapsuleAnimation, type CapsuleLook } from './capsuleAnimation.ts';
import { DEFAULT_WAVE_APPEARANCE } from './effectUniforms.ts';
import { DEFAULT_GLASS_MATERIAL } from './glassUniforms.ts';
import './dictationCapsule.css';

export interface DictationCapsuleProps extends Partial<CapsuleLook> {
  /** Without one there is no dictation, and the capsule fades. */
  phase?: 'listening' | 'transcribing';
  /**
   * Called when the fade has ended, or without a fade if the renderer has failed or the user wants
   * less motion.
   */
  onGone?: () => void;
}

const labels = { listening: 'Идёт запись', transcribing: 'Распознаём речь' };
const MOST_RETRIES = 2;
/**
 * In milliseconds, times the number of the retry: 750 before the first, 1500 before the second.
 */
const RETRY_DELAY = 750;

/** The drop of glass that people see while they dictate. It fills its parent. */
export function DictationCapsule({
  phase,
  onGone,
  audioLevel = 0,
  timeScale = 1,
  glassMaterial = DEFAULT_GLASS_MATERIAL,
  waveAppearance = DEFAULT_WAVE_APPEARANCE,
}: DictationCapsuleProps) {
  const look = {
    audioLevel,
    timeScale: clamp(timeScale, 0.05, 4),
    glassMaterial,
    waveAppearance,
  };
  const latestLook = useRef<CapsuleLook>(look);
  const canvas = useRef<HTMLCanvasElement>(null);
  const animation = useRef<CapsuleAnimation>(undefined);
  const retries = useRef(0);
  const [build, setBuild] = useState(0);
  const [hasFailed, setHasFailed] = useState(false);
  const state = phase && (phase === 'transcribing' ? 'thinking' : 'listening');
  // Calls the `onGone` of the latest render, so a parent may pass a new function each time without
  // the animation being rebuilt.
  const tellGone = useEffectEvent(() => onGone?.());

  // Runs after every render, before the effects below can read the ref. Material and appearance
  // are compared by identity, so a caller should keep the same objects while nothing changes. A
  // new audio level needs no word: a moving capsule reads it with its next frame, and a still one
  // is drawn silent.
  useLayoutEffect(() => {
    const before = latestLook.current;
    latestLook.current = look;
    const isSame = before.glassMaterial === glassMaterial && before.waveAppearance === waveAppearance;
    if (!isSame) animation.current?.lookChanged();
  });

  // Where nothing could be drawn any more, the next dictation begins with a new canvas.
  const isWanted = phase !== undefined;
  useEffect(() => {
    if (!isWanted || !canvas.current?.dataset.fallback) return;
    retries.current = 0;
    setBuild((count) => count + 1);
  }, [isWanted]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new build starts anew
  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    let retryTimer: ReturnType<typeof setTimeout> | undefined;
    const onError = (event: Event) => {
      const { message } = (event as CustomEvent<{ message: string }>).detail;
      setHasFailed(true);
      const report = { message, retry: retries.current };
      void logger.warn('Capsule WebGL renderer failed; using CSS fallback', report, 'capsule');
      // The timer belongs to this build, so several errors from one canvas lead to a single retry.
      if (retries.current >= MOST_RETRIES || retryTimer) return;
      retries.current++;
      retryTimer = setTimeout(() => setBuild((count) => count + 1), RETRY_DELAY * retries.current);
    };
    const onRestored = () => {
      retries.current = 0;
      setHasFailed(false);
      animation.current?.resume();
    };
    element.addEventListener('capsule-render-error', onError);
    element.addEventListener('capsule-render-restored', onRestored);
    // Comes after the listeners, because the constructor already draws and may fail while doing
    // so.
    animation.current = new CapsuleAnimation(element, latestLook, tellGone);
    return () => {
      clearTimeout(retryTimer);
      element.removeEventListener('capsule-render-error', onError);
      element.removeEventListener('capsule-render-restored', onRestored);
      animation.current?.stop();
      animation.current = undefined;
    };
  }, [build]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new build has to be told too
  useEffect(() => animation.current?.show(state), [build, state]);

  // `build` is the canvas's key, so a retry replaces that element alone and the div around it
  // stays. Without a phase the div has neither role nor label.
  return (
    <div
      className="virrel-dictation-capsule"
      {...(phase && { role: 'status', 'aria-label': labels[phase] })}
      data-visual-state={state}
      data-renderer-fallback={hasFailed || undefined}
    >
      {/* biome-ignore lint/a11y/noAriaHiddenOnFocusable: this canvas takes no focus */}
      <canvas
        key={build}
        ref={canvas}
        className="virrel-capsule-canvas"
        data-visual-state={state}
        aria-hidden="true"
      />
    </div>
  );
}
