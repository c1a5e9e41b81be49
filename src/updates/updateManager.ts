/*
 * Takes an installation from a check of the feed to the start of a newer version. The timers and a
 * manual request go through one round that checks, downloads, asks and installs, while the public
 * methods also offer these steps one at a time. Both ways share the last offer, the current
 * download and the installing flag, so work under way is joined or refused rather than repeated.
 * The windows hear of checks and downloads by events, and the engine does the platform's part.
 */
import { compareVersions } from '../base/compareVersions.ts';
import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import type { EventRow } from '../bridge/channels.ts';
import { type Payload, sendEvent } from '../bridge/sendEvent.ts';
import type { MessageBox, Shell } from '../shell/contract.ts';
import type { WindowManager } from '../windows/windowManager.ts';
import {
  type UpdateCheckResult,
  type UpdateInfo,
  type UpdateResult,
  type UpdateStatusResult,
  updateChannels,
} from './common/updateChannels.ts';
import { feedChannels } from './feedChannels.ts';
import { UpdateDeferral } from './updateDeferral.ts';
import type { UpdateEngine } from './updateEngine.ts';

const FIRST_CHECK_MS = 3000;
const CHECK_INTERVAL_MS = 4 * 60 * 60 * 1000;
/** Of an error, in letters: unpacking may complain of every file. */
const LONGEST_DETAIL = 300;

/** The buttons of the question, by their places. */
const [INSTALL, LATER] = [0, 1];

/**
 * An unset variable counts as off, and ' On ' counts as on.
 */
const isOn = (value = '') => ['1', 'true', 'yes', 'on'].includes(value.trim().toLowerCase());

/**
 * Forcing wins over everything else, even in an unpackaged or development run.
 */
export const areUpdatesEnabled = (env: NodeJS.ProcessEnv, isPackaged: boolean): boolean =>
  isOn(env.QUASTEL_FORCE_UPDATE_CHECKS) ||
  (isPackaged && env.VORLEN_ENV !== 'development' && !isOn(env.QUASTEL_DISABLE_AUTO_UPDATES));

/**
 * `isComplete` stands beside `done` because a promise can't be asked, without waiting, whether it
 * has succeeded.
 */
interface Download {
  update: UpdateInfo;
  done: Promise<void>;
  isComplete: boolean;
}

interface Surroundings {
  /** Stops everything that runs beside the application and may hold its files. */
  shutDown: () => Promise<void>;
  engine: UpdateEngine;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

/** Fetches newer versions in the background, and asks before it installs one. */
export class UpdateManager {
  readonly enabled: boolean;
  readonly #shell: Shell;
  readonly #windows: Pick<WindowManager, 'mainWindow' | 'controlPanelWindow'>;
  readonly #shutDown: () => Promise<void>;
  readonly #engine: UpdateEngine;
  readonly #env: NodeJS.ProcessEnv;
  readonly #platform: NodeJS.Platform;
  readonly #deferral: UpdateDeferral;
  /** The newer version that the feed had at the last check. */
  #available: UpdateInfo | undefined;
  #download: Download | undefined;
  #isAsking = false;
  /**
   * Never goes back to false, since a failed installation is followed by a restart of the
   * application.
   */
  #isInstalling = false;
  #timers: NodeJS.Timeout[] = [];

  constructor(
    shell: Shell,
    windows: Pick<WindowManager, 'mainWindow' | 'controlPanelWindow'>,
    { shutDown, engine, env = process.env, platform = process.platform }: Surroundings,
  ) {
    this.#shell = shell;
    this.#windows = windows;
    this.#shutDown = shutDown;
    this.#engine = engine;
    this.#env = env;
    this.#platform = platform;
    this.#deferral = new UpdateDeferral(shell.app.getFolder('userData'));
    this.enabled = areUpdatesEnabled(env, shell.app.isPackaged);
  }

  checkForUpdatesOnStartup(): void {
    if (!this.enabled) {
      debugLogger.info(
        'Automatic update checks are disabled (dev/unpackaged or QUASTEL_DISABLE_AUTO_UPDATES).',
      );
      return;
    }
    const check = () => void this.#bringUpToDate({ isAsked: false });
    // Both timers count from now, so the checks come after 3 seconds, 4 hours, 8 hours and so on.
    this.#timers = [setTimeout(check, FIRST_CHECK_MS), setInterval(check, CHECK_INTERVAL_MS)];
  }

  cleanup(): void {
    // Node's `clearTimeout` stops intervals too, and does nothing to a timer that has already
    // fired.
    for (const timer of this.#timers) clearTimeout(timer);
  }

  /** Somebody has asked for it and hears how it went. */
  async runManualUpdateCheck(): Promise<void> {
    if (this.enabled) await this.#bringUpToDate({ isAsked: true });
    else await this.#say('upToDate');
  }

  async checkForUpdates(): Promise<UpdateCheckResult> {
    if (!this.enabled) return { updateAvailable: false, message: 'Update checks are disabled' };
    try {
      const update = await this.#check();
      if (update) return { updateAvailable: true, ...update };
      return { updateAvailable: false, message: 'You are running the latest version' };
    } catch (error) {
      return { updateAvailable: false, message: String(error) };
    }
  }

  async downloadUpdate(): Promise<UpdateResult> {
    if (!this.enabled) return { success: false, message: 'Update downloads are disabled' };
    if (this.#downloaded) return { success: true, message: 'Update already downloaded. Ready to install.' };
    // The offer of the last check is used if there is one; otherwise the feed is read now.
    const update = this.#available ?? (await this.#check());
    if (!update) return { success: false, message: 'You are running the latest version' };
    // Without this the caller would be held until the shared download ended.
    if (this.#download?.update.version === update.version)
      return { success: true, message: 'Download already in progress' };
    await this.#fetch(update);
    return { success: true, message: 'Update download started' };
  }

  async installUpdate(): Promise<UpdateResult> {
    const update = this.#downloaded;
    if (!update) return { success: false, message: 'No update available to install' };
    if (this.#isInstalling) return { success: false, message: 'Update installation already in progress' };
    try {
      await this.#install(update);
    } catch (error) {
      // By now `#shutDown` may have stopped parts that the application needs, so it is started
      // anew, and the caller still gets the error.
      this.#shell.app.restart();
      throw error;
    }
    return { success: true, message: 'Update installation started' };
  }

  getUpdateStatus(): UpdateStatusResult {
    return {
      updateAvailable: this.#available !== undefined,
      updateDownloaded: this.#downloaded !== undefined,
      isDevelopment: this.#env.VORLEN_ENV === 'development',
      startupUpdateChecksEnabled: this.enabled,
    };
  }

  getUpdateInfo(): UpdateInfo | null {
    return this.#available ?? this.#downloaded ?? null;
  }

  /** What can be installed. It no longer counts once the feed has something else that is newer than us. */
  get #downloaded(): UpdateInfo | undefined {
    const { update, isComplete } = this.#download ?? {};
    // With 1.1.0 complete, an offer of 1.2.0 makes the result undefined, while having no newer
    // offer at all leaves 1.1.0 installable.
    const isWanted = !this.#available || this.#available.version === update?.version;
    return isComplete && isWanted ? update : undefined;
  }

  /**
   * One round, for a timer or for a person. `isAsked` decides whether results and failures are
   * shown and whether a postponement is passed over. `step` moves along with the work, so that a
   * failure is logged and shown under the right name.
   */
  async #bringUpToDate({ isAsked }: { isAsked: boolean }): Promise<void> {
    let step: 'check' | 'download' | 'install' = 'check';
    try {
      const update = await this.#check();
      if (!update) return isAsked ? await this.#say('upToDate') : undefined;
      step = 'download';
      await this.#fetch(update);
      // Stands after the download, so that a postponed version is already here when somebody asks
      // for it. No `await` lies between this test and the flag set in `#ask`, so two rounds can't
      // both put the question.
      if (this.#isAsking || (!isAsked && this.#deferral.covers(update.version))) return;
      const choice = await this.#ask(update.version, { isUnexpected: !isAsked });
      if (choice === LATER) this.#deferral.defer(update.version);
      // A box that failed gives undefined, which neither postpones nor installs.
      if (choice !== INSTALL) return;
      this.#deferral.clear();
      step = 'install';
      await this.#install(update);
    } catch (error) {
      debugLogger.warn(`${isAsked ? 'manual' : 'background'} update ${step} failed:`, { error }, 'updates');
      // Has to come before the restart below, or the person wouldn't get to read it.
      if (isAsked) await this.#say(`${step}Failed`, error);
      if (step === 'install') this.#shell.app.restart(); // all that it needs has been stopped
    }
  }

  /** The version on the feed, if it is newer than this one. */
  async #check(): Promise<UpdateInfo | undefined> {
    this.#tellWindows(updateChannels.onCheckingForUpdate);
    const offered = await this.#readFeed();
    // Suffixes don't count: 1.2.3-beta.1 and 1.2.3 compare as equal, so neither is offered to the
    // other.
    const isNewer = compareVersions(this.#shell.app.version, offered.version) < 0;
    // Also drops an earlier offer when the feed no longer has anything newer.
    this.#available = isNewer ? offered : undefined;
    this.#tellWindows(
      isNewer ? updateChannels.onUpdateAvailable : updateChannels.onUpdateNotAvailable,
      offered,
    );
    return this.#available;
  }

  async #readFeed(): Promise<UpdateInfo> {
    const [channel = '', fallback] = await feedChannels(this.#platform);
    try {
      return await this.#engine.check(channel);
    } catch (error) {
      // With a single channel its failure goes straight to the caller; with two, only the failure
      // of the second does.
      if (!fallback) throw error;
      debugLogger.warn(
        `update check on '${channel}' failed; retrying on '${fallback}'`,
        { error },
        'updates',
      );
      return this.#engine.check(fallback);
    }
  }

  /** Whoever wants a version that is under way, or here, shares its download. */
  #fetch(update: UpdateInfo): Promise<void> {
    if (this.#download?.update.version === update.version) return this.#download.done;
    const fetch = async () => {
      try {
        await this.#engine.download(update, (progress) =>
          this.#tellWindows(updateChannels.onUpdateDownloadProgress, progress),
        );
        // `fetch()` is called while `download` is still being built, but this line lies behind an
        // `await`, and by then the constant is set.
        download.isComplete = true;
        this.#tellWindows(updateChannels.onUpdateDownloaded, update);
      } catch (error) {
        // Another version may have taken the place in the meantime and must stay. Forgetting the
        // failed one lets the next call try again.
        if (this.#download === download) this.#download = undefined;
        throw error;
      }
    };
    const download: Download = { update, isComplete: false, done: fetch() };
    this.#download = download;
    return download.done;
  }

  async #ask(version: string, expectation: { isUnexpected: boolean }): Promise<number | undefined> {
    this.#isAsking = true;
    const title = i18nMain.t('updater.readyTitle');
    const choice = await this.#show({
      kind: 'info',
      title,
      message: title,
      detail: i18nMain.t('updater.readyPrompt', { version }),
      buttons: [i18nMain.t('updater.install'), i18nMain.t('updater.later')],
      defaultButton: INSTALL,
      cancelButton: LATER,
      ...expectation,
    });
    // Reached even if the box fails, since `#show` turns a rejection into undefined; otherwise the
    // question would never be put again.
    this.#isAsking = false;
    return choice;
  }

  async #install(update: UpdateInfo): Promise<void> {
    // The box and `installUpdate` can both lead here; whoever comes second returns quietly and
    // leaves the first to go on.
    if (this.#isInstalling) return;
    this.#isInstalling = true;
    debugLogger.info('🔄 Installing update and restarting...', { version: update.version }, 'updates');
    // The engine must wait for this, and isn't called if it fails, because running parts may still
    // hold files of the application.
    await this.#shutDown();
    await this.#engine.install(update);
  }

  /**
   * `what` becomes part of the translation keys, so a new outcome needs a title and a message of
   * its own.
   */
  async #say(what: 'upToDate' | 'checkFailed' | 'downloadFailed' | 'installFailed', error?: unknown) {
    await this.#show({
      kind: error ? 'error' : 'info',
      title: i18nMain.t(`updater.${what}Title`),
      message: i18nMain.t(`updater.${what}Message`),
      detail: error ? String(error).slice(0, LONGEST_DETAIL) : undefined,
    });
  }

  /** Answers nothing when the desktop ends before the person has. */
  #show(box: MessageBox): Promise<number | undefined> {
    return this.#shell.dialogs.showMessage(box).catch(() => undefined);
  }

  #tellWindows<P>(row: EventRow<P>, ...payload: Payload<P>): void {
    for (const window of [this.#windows.mainWindow, this.#windows.controlPanelWindow])
      sendEvent(window, row, ...payload);
  }
}
