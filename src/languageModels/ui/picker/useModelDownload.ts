/*
 * Runs one model download at a time over the bridge and turns it into state that a view can draw.
 * A ref holds the running download, and the identity of that object decides whether a late answer
 * may still change the screen. downloadModel fills the ref before its first await, and progress
 * reports reach the state only while they match it. Whichever of downloadModel and cancelDownload
 * finishes first clears ref and state through end; the other then finds a different object or
 * none, and changes neither.
 */
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { logger } from '../../../base/ui/logger.ts';
import { useDialogs } from '../../../kit/ui/useDialogs.ts';
import { useToast } from '../../../settings/ui/useToast.ts';
import { getDownloadErrorMessage, wasCancelled } from './downloadErrors.ts';
import { formatETA } from './formats.ts';

/** The screen follows a download no faster. */
const PROGRESS_MS = 100;

export interface DownloadProgress {
  percentage: number;
  downloadedBytes: number;
  totalBytes: number;
}

export interface ModelDownloadOptions {
  /** Told after every download, also one that failed or was cancelled: the list of models may have changed. */
  onDownloadComplete?: () => unknown;
  /** All models of this machine were deleted. */
  onModelsCleared?: () => void;
}

/** Each is another object, by which the late answer of a cancelled one is told. */
interface Download {
  modelId: string;
  /**
   * While this is set, progress is ignored and a rejected download is not told as a failure.
   */
  isCancelling: boolean;
  /** When the screen last heard of it. */
  shownAt: number;
}

const idle = {
  downloadingModel: null as string | null,
  isCancelling: false,
  downloadProgress: { percentage: 0, downloadedBytes: 0, totalBytes: 0 } as DownloadProgress,
};

/** Downloads one language model at a time. The view shows the dialog that tells of a failure. */
export function useModelDownload(options: ModelDownloadOptions = {}) {
  const { t } = useTranslation();
  const { toast } = useToast();
  const { alertDialog, showAlertDialog, hideAlertDialog } = useDialogs();
  const [state, setState] = useState(idle);
  const [downloadError, setDownloadError] = useState<string | null>(null);
  // A ref and not state, because downloadModel must see a download that began a moment ago, before
  // React has drawn again.
  const current = useRef<Download>(undefined);
  /** A download outlives the view's drawing that started it. */
  const latest = useRef(options);

  useEffect(() => {
    latest.current = options;
  });

  // Registered once, so the listener may read only refs and its own arguments; values of a later
  // drawing would not reach it. What the bridge returns serves React as the cleanup.
  useEffect(
    () =>
      globalThis.bridge?.onModelDownloadProgress((_, { modelId, progress, downloadedSize, totalSize }) => {
        const download = current.current;
        if (download?.modelId !== modelId || download.isCancelling) return;
        // Reports at 0, 40 and 100 ms show the first and the third. The one at 100 percent passes
        // at any time, so that the bar can't stop short of its end.
        if (progress < 100 && Date.now() - download.shownAt < PROGRESS_MS) return;
        download.shownAt = Date.now();
        const downloadProgress = {
          percentage: progress,
          downloadedBytes: downloadedSize,
          totalBytes: totalSize,
        };
        setState((state) => ({ ...state, downloadProgress }));
      }),
    [],
  );

  useEffect(() => {
    const tell = () => latest.current.onModelsCleared?.();
    window.addEventListener('halvora-models-cleared', tell);
    return () => window.removeEventListener('halvora-models-cleared', tell);
  }, []);

  const notify = (key: 'downloadInProgress' | 'downloadCancelled') =>
    toast({
      title: t(`hooks.modelDownload.${key}.title`),
      description: t(`hooks.modelDownload.${key}.description`),
    });

  function end(download: Download) {
    // Compared by object, not by model id: the same model can be started again while the answer of
    // its cancelled download is still on the way.
    if (current.current !== download) return;
    current.current = undefined;
    setState(idle);
  }

  async function refresh() {
    // Caught here, because downloadModel awaits this inside its own try: a list that can't be
    // refreshed would otherwise be told as a failed download.
    try {
      await latest.current.onDownloadComplete?.();
    } catch (error) {
      void logger.warn('The list of models could not be refreshed', { error }, 'models');
    }
  }

  function tellFailure(error: string, code?: string) {
    // A cancelled download answers as a failed one, but it needs no error text and no dialog.
    if (wasCancelled(error, code)) return;
    const description = getDownloadErrorMessage(t, error, code);
    setDownloadError(description);
    showAlertDialog({ title: t('hooks.modelDownload.downloadFailed.title'), description });
  }

  async function downloadModel(modelId: string, onSelectAfterDownload?: (modelId: string) => void) {
    if (current.current) return notify('downloadInProgress');
    const download: Download = { modelId, isCancelling: false, shownAt: 0 };
    current.current = download;
    setDownloadError(null);
    setState({ ...idle, downloadingModel: modelId });
    try {
      const answer = await globalThis.bridge?.modelDownload(modelId);
      if (answer?.success) onSelectAfterDownload?.(modelId);
      else if (answer) tellFailure(answer.error, answer.code);
      // Awaited before end runs, so the view counts as downloading until onDownloadComplete has
      // settled, and a second download is refused until then.
      await refresh();
    } catch (error) {
      if (!download.isCancelling) tellFailure((error as Error).message);
    } finally {
      end(download);
    }
  }

  async function cancelDownload() {
    const download = current.current;
    if (!download || download.isCancelling) return;
    download.isCancelling = true;
    setState((state) => ({ ...state, isCancelling: true }));
    try {
      await globalThis.bridge?.modelCancelDownload(download.modelId);
      notify('downloadCancelled');
    } catch (error) {
      void logger.error('A download could not be cancelled', { error }, 'models');
    } finally {
      download.isCancelling = false;
      end(download);
      // Also runs when the cancelling failed. It need not be awaited, since refresh catches its
      // own errors.
      void refresh();
    }
  }

  return {
    ...state,
    downloadError,
    isDownloading: state.downloadingModel !== null,
    isDownloadingModel: (modelId: string) => state.downloadingModel === modelId,
    /** A language model is ready as soon as it is here. */
    isInstalling: false,
    downloadModel,
    cancelDownload,
    alertDialog,
    hideAlertDialog,
    formatETA,
  };
}
