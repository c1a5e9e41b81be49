import { askTool } from '../../base/runTool.ts';
import type { LinuxSessionInfo } from '../linuxSession.ts';
import { AccessibleWindows } from './accessibleWindows.ts';
import { KwinWindows } from './kwinWindows.ts';
import type { NativeWindow } from './nativeWindow.ts';

const LIMIT_MS = 1000;

/** Asks each Wayland desktop, in its own way, which native window has the focus. Undefined where it can't be learned. */
export class NativeWindows {
  readonly #env: NodeJS.ProcessEnv;
  readonly #kwin: KwinWindows;
  readonly #accessible: AccessibleWindows;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
    this.#kwin = new KwinWindows(env);
    this.#accessible = new AccessibleWindows(env);
  }

  async focused({ isKde, isGnome, isHyprland }: LinuxSessionInfo): Promise<NativeWindow | undefined> {
    if (isKde) return this.#kwin.focused();
    if (isGnome) return this.#accessible.focused();
    if (!isHyprland) return undefined;
    return readHyprland(
      await askTool('hyprctl', ['activewindow', '-j'], { limitMs: LIMIT_MS, env: this.#env }),
    );
  }
}

function readHyprland(answer = '{}'): NativeWindow | undefined {
  try {
    const { address, class: name } = JSON.parse(answer) ?? {};
    return name ? { id: `${address}`, name: `${name}` } : undefined;
  } catch {
    return undefined; // it says in words that there is none
  }
}
