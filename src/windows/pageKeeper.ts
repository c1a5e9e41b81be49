import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { isAllowedAppNavigation, isSafeExternalUrl } from '../base/urlPolicy.ts';
import type { PageEvents, Shell, ShellWindow } from '../shell/contract.ts';

/** A page that ends as soon as this, and so often in a row, does so at every start. */
const SHORT_LIFE_MS = 5000;
const SHORT_LIVES_TOLD = 3;

interface KeptPage {
  /** For people who read that it can't be loaded. */
  name: string;
  /** For the log. */
  goneMessage: string;
  reloadAfterMs: number;
}

/** Keeps every window on the application's own page: links go to the browser, a page that died comes back. */
export class PageKeeper {
  /** Hears of every page that died. */
  onGone = (_end: PageEvents['gone'][0]) => {};
  readonly #shell: Shell;
  readonly #env: NodeJS.ProcessEnv;
  #loadErrorShown = false;

  constructor(shell: Shell, env = process.env) {
    this.#shell = shell;
    this.#env = env;
  }

  /** Links go to the browser. */
  guard({ page }: ShellWindow): void {
    page.on('navigating', (navigation) => {
      if (isAllowedAppNavigation(navigation.address)) return;
      navigation.cancel();
      void this.openExternalUrl(navigation.address);
    });
    page.on('window-refused', (address) => void this.openExternalUrl(address));
  }

  /** Also brings a page back that died. */
  keep(window: ShellWindow, { name, goneMessage, reloadAfterMs }: KeptPage): void {
    const { page } = window;
    this.guard(window);
    page.on('load-failed', (failure) => this.showLoadFailureDialog(name, failure));
    let started = Date.now();
    let ends = 0;
    page.on('gone', (end) => {
      debugLogger.error(goneMessage, end, 'window');
      this.onGone(end);
      ends = Date.now() - started < SHORT_LIFE_MS ? ends + 1 : 1;
      if (ends === SHORT_LIVES_TOLD)
        this.#showFailure(name, i18nMain.t('dialog.loadFailure.detail.gone', end));
      // What ends a page at every start, such as a lack of memory, may pass.
      const pause = reloadAfterMs * 4 ** (ends - 1);
      setTimeout(() => {
        started = Date.now();
        if (!window.isDestroyed() && page.isCrashed) page.reload();
      }, pause);
    });
  }

  async openExternalUrl(url: string): Promise<void> {
    if (!isSafeExternalUrl(url, { allowLocalHttp: this.#env.VORLEN_ENV === 'development' })) {
      debugLogger.warn('Blocked unsafe external URL', { url }, 'security');
      return;
    }
    try {
      await this.#shell.opener.openAddress(url);
    } catch (error) {
      await this.#shell.dialogs.showMessage({
        kind: 'error',
        title: i18nMain.t('dialog.openLink.title'),
        message: i18nMain.t('dialog.openLink.message', { url, error: (error as Error).message }),
      });
    }
  }

  showLoadFailureDialog(windowName: string, failure: PageEvents['load-failed'][0]): void {
    const { code, description, address } = failure;
    this.#showFailure(
      windowName,
      i18nMain.t('dialog.loadFailure.detail.error', { errorCode: code, errorDescription: description }),
      address && i18nMain.t('dialog.loadFailure.detail.url', { url: address }),
    );
  }

  /** Once a run: when one page can't be shown, the others can't either. */
  #showFailure(windowName: string, ...reasons: string[]): void {
    if (this.#loadErrorShown) return;
    this.#loadErrorShown = true;
    const detail = [
      i18nMain.t('dialog.loadFailure.detail.window', { windowName }),
      ...reasons,
      i18nMain.t('dialog.loadFailure.detail.hint'),
    ];
    void this.#shell.dialogs.showMessage({
      kind: 'error',
      title: i18nMain.t('dialog.loadFailure.title'),
      message: i18nMain.t('dialog.loadFailure.message'),
      detail: detail.filter(Boolean).join('\n'),
    });
  }
}
