import { debugLogger } from '../base/debugLogger.ts';
import { i18nMain } from '../base/i18nMain.ts';
import { isAllowedAppNavigation, isSafeExternalUrl } from '../base/urlPolicy.ts';
import type { PageEvents, Shell, ShellWindow } from '../shell/contract.ts';

interface KeptPage {
  /** For people who read that it can't be loaded. */
  name: string;
  /** For the log. */
  goneMessage: string;
  reloadAfterMs: number;
}

/** Keeps every window on the application's own page: links go to the browser, a page that died comes back. */
export class PageKeeper {
  readonly #shell: Shell;
  readonly #env: NodeJS.ProcessEnv;
  #loadErrorShown = false;

  constructor(shell: Shell, env = process.env) {
    this.#shell = shell;
    this.#env = env;
  }

  keep(window: ShellWindow, { name, goneMessage, reloadAfterMs }: KeptPage): void {
    const { page } = window;
    page.on('navigating', (navigation) => {
      if (isAllowedAppNavigation(navigation.address)) return;
      navigation.cancel();
      void this.openExternalUrl(navigation.address);
    });
    page.on('window-refused', (address) => void this.openExternalUrl(address));
    page.on('load-failed', (failure) => this.showLoadFailureDialog(name, failure));
    page.on('gone', (end) => {
      debugLogger.error(goneMessage, end, 'window');
      setTimeout(() => {
        if (!window.isDestroyed() && page.isCrashed) page.reload();
      }, reloadAfterMs);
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

  /** Once a run: when one page can't be loaded, the others can't either. */
  showLoadFailureDialog(windowName: string, failure: PageEvents['load-failed'][0]): void {
    if (this.#loadErrorShown) return;
    this.#loadErrorShown = true;
    const { code, description, address } = failure;
    const detail = [
      i18nMain.t('dialog.loadFailure.detail.window', { windowName }),
      i18nMain.t('dialog.loadFailure.detail.error', { errorCode: code, errorDescription: description }),
      address && i18nMain.t('dialog.loadFailure.detail.url', { url: address }),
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
