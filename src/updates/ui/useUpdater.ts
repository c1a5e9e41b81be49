/*
 * Holds what a page knows about updates in one store that all its views share. The operations send
 * requests over the bridge and mark work as under way, while events from the application report
 * offers, progress and the end of a download. The first view to mount starts the listening and the
 * last one to leave stops it. Each view also reads the current status once, to catch up with what
 * happened before it was there.
 */
import { useEffect } from 'react';
import { create } from 'zustand';
import type {
  UpdateCheckResult,
  UpdateInfo,
  UpdateResult,
  UpdateStatusResult,
} from '../common/updateChannels.ts';

const RESTARTS_WITHIN_MS = 10_000;

interface UpdaterState {
  status: UpdateStatusResult;
  info: UpdateInfo | null;
  /** In per cent. */
  downloadProgress: number;
  isChecking: boolean;
  isDownloading: boolean;
  isInstalling: boolean;
  error: Error | null;
}

/** One for all views of the page. */
const useStore = create<UpdaterState>(() => ({
  status: { updateAvailable: false, updateDownloaded: false, isDevelopment: false },
  info: null,
  downloadProgress: 0,
  isChecking: false,
  isDownloading: false,
  isInstalling: false,
  error: null,
}));
const { getState, setState } = useStore;

/**
 * `setState` merges only the top level, so a partial status is spread over the old one; otherwise
 * its other fields would be lost.
 */
const setStatus = (changes: Partial<UpdateStatusResult>) =>
  setState(({ status }) => ({ status: { ...status, ...changes } }));

/** Marks the work as under way; a failure ends that, is kept, and reaches the caller too. */
async function during<Answer>(
  flag: 'isChecking' | 'isDownloading' | 'isInstalling',
  work: () => Promise<Answer>,
): Promise<Answer> {
  // Only a failure clears the flag in here; after a success the work itself or a later event has
  // to do it.
  setState({ [flag]: true, error: null });
  try {
    return await work();
  } catch (reason) {
    const error = reason instanceof Error ? reason : new Error(String(reason));
    setState({ [flag]: false, error });
    throw error;
  }
}

const operations = {
  checkForUpdates: (): Promise<UpdateCheckResult> =>
    during('isChecking', async () => {
      const result = await bridge.checkForUpdates();
      setState({ isChecking: false });
      return result;
    }),

  /** What it downloads is here when `status` says so. */
  async downloadUpdate(): Promise<UpdateResult> {
    if (getState().status.updateDownloaded) return { success: true, message: 'Update already downloaded' };
    setState({ downloadProgress: 0 });
    return during('isDownloading', async () => {
      const result = await bridge.downloadUpdate();
      // After a success the flag stays set until `onUpdateDownloaded` arrives, because that event,
      // not this answer, marks the download as here.
      if (!result.success) setState({ isDownloading: false });
      return result;
    });
  },

  async installUpdate(): Promise<UpdateResult> {
    // Thrown before `during`, so it reaches the caller without touching `error` in the store.
    if (!getState().status.updateDownloaded) throw new Error('No update available to install');
    return during('isInstalling', async () => {
      const result = await bridge.installUpdate();
      // A restart would end this page and its timer, so if the timer still fires, no restart has
      // come.
      setTimeout(() => {
        const error = new Error('Install timed out. Please restart the app manually to apply the update.');
        setState({ isInstalling: false, error });
      }, RESTARTS_WITHIN_MS);
      return result;
    });
  },

  async getAppVersion(): Promise<string | null> {
    try {
      return (await bridge.getAppVersion()).version;
    } catch (error) {
      console.error('Failed to get app version:', error);
      return null;
    }
  },

  clearError: () => setState({ error: null }),
};

let views = 0;
let stopListening: (() => void)[] = [];

function follow(): (() => void) | undefined {
  const { bridge } = globalThis;
  if (!bridge) return;
  // The count is 0 before the increment only for the first view, so further views add no second
  // set of listeners.
  if (views++ === 0) {
    stopListening = [
      bridge.onUpdateAvailable((_, info) => {
        // What was downloaded before is no longer the newest.
        const isHere = getState().status.updateDownloaded && getState().info?.version === info.version;
        // `isHere` was worked out while `info` still held the earlier version, so `info` may be
        // replaced only after that.
        setStatus({ updateAvailable: true, updateDownloaded: isHere });
        setState({ info });
      }),
      bridge.onUpdateNotAvailable(() => {
        setStatus({ updateAvailable: false });
        setState(({ status, info }) => ({ info: status.updateDownloaded ? info : null, isChecking: false }));
      }),
      bridge.onUpdateDownloadProgress((_, { percent = 0 }) =>
        setState({ downloadProgress: percent, isDownloading: true }),
      ),
      bridge.onUpdateDownloaded((_, info) => {
        setStatus({ updateDownloaded: true });
        setState({ info, downloadProgress: 100, isDownloading: false, isInstalling: false });
      }),
    ];
  }
  // Listening has already begun, so a change during this reading still arrives as an event.
  void readState(bridge);
  return () => {
    if (--views === 0) for (const stop of stopListening) stop();
  };
}

async function readState(bridge: Bridge): Promise<void> {
  try {
    setState({ status: await bridge.getUpdateStatus() });
    const info = await bridge.getUpdateInfo();
    // Null must not wipe an `info` that an event brought in the meantime.
    if (info) setState({ info });
  } catch (error) {
    console.error('Failed to initialize update status:', error);
  }
}

/** How far the application is with its next version, and what a view can do about it. */
export function useUpdater() {
  useEffect(follow, []);
  return { ...useStore(), ...operations };
}
