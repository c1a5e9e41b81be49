import { useEffect, useState } from 'react';
import { clamp } from '../../../base/common/clamp.ts';
import {
  type CorvenaSidecarStatus,
  isCorvenaModelReady,
} from '../../../speech/common/corvenaSidecarStatus.ts';

/** Of the bar; the rest is for loading, which tells nothing of how far it is. */
const DOWNLOAD_SHARE = 0.75;
const LOADING_FROM = 100 * DOWNLOAD_SHARE;
const LOADING_UP_TO = 99;
const LOADING_STEP_MS = 600;

export type ModelPhase = 'unavailable' | 'failed' | 'ready' | 'loading' | 'downloading';

/** How far the speech model is. Until anything is known, it counts as being downloaded. */
export function phaseOf(status: CorvenaSidecarStatus | null): ModelPhase {
  if (!status) return 'downloading';
  if (!status.available) return 'unavailable';
  if (status.healthStatus === 'error' || status.modelStage === 'error') return 'failed';
  if (isCorvenaModelReady(status)) return 'ready';
  return status.modelStage === 'loading' || status.modelCacheComplete ? 'loading' : 'downloading';
}

/** Slower and slower, so that it never gets there by itself. */
export const nextLoadingProgress = (progress: number): number =>
  Math.min(LOADING_UP_TO, progress + Math.max(1, Math.ceil((LOADING_UP_TO - progress) * 0.08)));

/** In whole per cent, from the first byte of the download to the model that hears. */
export function useModelProgress(status: CorvenaSidecarStatus | null): number {
  const phase = phaseOf(status);
  const [loadingProgress, setLoadingProgress] = useState(LOADING_FROM);
  useEffect(() => {
    if (phase !== 'loading') return;
    const steps = setInterval(() => setLoadingProgress(nextLoadingProgress), LOADING_STEP_MS);
    return () => {
      clearInterval(steps);
      setLoadingProgress(LOADING_FROM);
    };
  }, [phase]);

  if (phase === 'ready') return 100;
  if (phase === 'loading') return loadingProgress;
  return Math.floor(clamp(status?.modelProgress ?? 0, 0, 100) * DOWNLOAD_SHARE);
}
