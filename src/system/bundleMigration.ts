import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import { readText, replaceFile } from '../base/files.ts';
import type { Shell } from '../shell/contract.ts';

/**
 * macOS gives permissions to a bundle, not to a person's settings: whoever comes from a bundle of another id finds
 * everything in place and yet has to grant them again. The control panel then says why.
 */
export class BundleMigration {
  readonly #file: string;
  readonly #bundleId: string | undefined;
  #isDismissed = false;

  constructor({ app, mac }: Pick<Shell, 'app' | 'mac'>) {
    this.#file = join(app.getFolder('userData'), 'bundle-id');
    this.#bundleId = mac?.bundleId;
    if (this.#knownBundle() !== undefined) return;
    try {
      this.markBundleMigrated();
    } catch (error) {
      debugLogger.warn('The bundle could not be noted', { error }, 'startup');
    }
  }

  isReturningFromOldBundle(): boolean {
    const known = this.#knownBundle();
    return !this.#isDismissed && known !== undefined && known !== this.#bundleId;
  }

  markBundleMigrated(): void {
    if (this.#bundleId) replaceFile(this.#file, this.#bundleId);
  }

  /** Until the next start. */
  markBundleMigrationDismissed(): void {
    this.#isDismissed = true;
  }

  #knownBundle = () => readText(this.#file);
}
