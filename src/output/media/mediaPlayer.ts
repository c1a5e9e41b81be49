import { inTurn } from '../../base/inTurn.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { linuxMedia } from './linuxMedia.ts';
import { macMedia } from './macMedia.ts';
import { type FindHelper, type MediaControl, type Resume, type Run, runIn } from './mediaControl.ts';
import { windowsMedia } from './windowsMedia.ts';

const CONTROLS: Partial<Record<NodeJS.Platform, (run: Run, findHelper: FindHelper) => MediaControl>> = {
  linux: linuxMedia,
  darwin: macMedia,
  win32: windowsMedia,
};

interface World {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  findHelper?: FindHelper;
}

/** Silences other programs while somebody dictates. */
export class MediaPlayer {
  readonly #control: MediaControl | undefined;
  /** The resume of a short dictation comes while its pause is still under way. */
  readonly #inTurn = inTurn();
  #resume: Resume | undefined;

  constructor({
    platform = process.platform,
    env = process.env,
    findHelper = resolveBinaryPath,
  }: World = {}) {
    this.#control = CONTROLS[platform]?.(runIn(env), findHelper);
  }

  pauseMedia(): Promise<boolean> {
    return this.#inTurn(async () => {
      this.#resume = await this.#control?.pause();
      return this.#resume !== undefined;
    });
  }

  /** Once for each pause: a second one would start what somebody has stopped since. */
  resumeMedia(): Promise<boolean> {
    return this.#inTurn(async () => {
      const resume = this.#resume;
      this.#resume = undefined;
      return (await resume?.()) ?? false;
    });
  }

  toggleMedia(): Promise<boolean> {
    return this.#inTurn(async () => (await this.#control?.toggle()) ?? false);
  }
}
