import type { MenuItem, StandardItem } from '../contract.ts';
import { hostAccelerator } from './accelerator.ts';

/** The standard items of a window's menu; the rest exists on macOS only. A menu shows the first accelerator. */
const standardItems: Partial<Record<StandardItem, { label: string; accelerators: string[] }>> = {
  undo: { label: 'Undo', accelerators: ['Ctrl+Z'] },
  redo: { label: 'Redo', accelerators: ['Ctrl+Shift+Z'] },
  cut: { label: 'Cut', accelerators: ['Ctrl+X'] },
  copy: { label: 'Copy', accelerators: ['Ctrl+C'] },
  paste: { label: 'Paste', accelerators: ['Ctrl+V'] },
  'select-all': { label: 'Select All', accelerators: ['Ctrl+A'] },
  reload: { label: 'Reload', accelerators: ['Ctrl+R'] },
  'force-reload': { label: 'Force Reload', accelerators: ['Ctrl+Shift+R'] },
  'toggle-developer-tools': { label: 'Toggle Developer Tools', accelerators: ['Ctrl+Shift+I'] },
  'reset-zoom': { label: 'Actual Size', accelerators: ['Ctrl+0', 'Ctrl+Num0'] },
  'zoom-in': { label: 'Zoom In', accelerators: ['Ctrl+Plus', 'Ctrl+=', 'Ctrl+NumAdd'] },
  'zoom-out': { label: 'Zoom Out', accelerators: ['Ctrl+-', 'Ctrl+NumSub'] },
  'toggle-full-screen': { label: 'Toggle Full Screen', accelerators: ['F11'] },
  minimize: { label: 'Minimize', accelerators: ['Ctrl+M'] },
  close: { label: 'Close', accelerators: ['Ctrl+W'] },
};

/** What the host is told of an entry. One without a label is a separator. */
interface HostEntry {
  label?: string;
  accelerators?: string[];
  enabled?: boolean;
  entries?: HostEntry[];
  /** Carried out by the host itself. */
  standard?: StandardItem;
  /** Comes back when the person chooses it. */
  action?: number;
}

const forHost = (accelerators: string[]) =>
  accelerators.flatMap((accelerator) => hostAccelerator(accelerator) ?? []);

/** A menu as the host gets it, and the actions behind it. */
export class HostMenu {
  readonly entries: HostEntry[];
  readonly #fullScreenable: boolean;
  readonly #actions: (() => void)[] = [];

  constructor(items: MenuItem[] = [], { fullScreenable = true } = {}) {
    this.#fullScreenable = fullScreenable;
    this.entries = this.#describe(items);
  }

  choose(action: number): void {
    this.#actions[action]?.();
  }

  #describe(items: MenuItem[]): HostEntry[] {
    return items.flatMap((item): HostEntry | HostEntry[] => {
      switch (item.kind) {
        case 'separator':
          return {};
        case 'submenu':
          return { label: item.label, entries: this.#describe(item.items) };
        case 'standard': {
          const known = standardItems[item.item];
          if (!known) return [];
          const label = item.label ?? known.label;
          const enabled = this.#fullScreenable || item.item !== 'toggle-full-screen';
          return { label, enabled, accelerators: forHost(known.accelerators), standard: item.item };
        }
        default: {
          const { label, accelerator = '' } = item;
          const action = this.#actions.push(item.run) - 1;
          return { label, accelerators: forHost([accelerator]), action };
        }
      }
    });
  }
}
