import type { MenuItem, StandardItem } from '../contract.ts';
import { hostAccelerator } from './accelerator.ts';

/** The standard items of a window's menu; the rest exists on macOS only. */
const standardItems: Partial<Record<StandardItem, { label: string; accelerator?: string }>> = {
  undo: { label: 'Undo', accelerator: 'Ctrl+Z' },
  redo: { label: 'Redo', accelerator: 'Ctrl+Shift+Z' },
  cut: { label: 'Cut', accelerator: 'Ctrl+X' },
  copy: { label: 'Copy', accelerator: 'Ctrl+C' },
  paste: { label: 'Paste', accelerator: 'Ctrl+V' },
  'select-all': { label: 'Select All', accelerator: 'Ctrl+A' },
  reload: { label: 'Reload', accelerator: 'Ctrl+R' },
  'force-reload': { label: 'Force Reload', accelerator: 'Ctrl+Shift+R' },
  'toggle-developer-tools': { label: 'Toggle Developer Tools', accelerator: 'Ctrl+Shift+I' },
  'reset-zoom': { label: 'Actual Size', accelerator: 'Ctrl+0' },
  'zoom-in': { label: 'Zoom In', accelerator: 'Ctrl+Plus' },
  'zoom-out': { label: 'Zoom Out', accelerator: 'Ctrl+-' },
  'toggle-full-screen': { label: 'Toggle Full Screen', accelerator: 'F11' },
  minimize: { label: 'Minimize', accelerator: 'Ctrl+M' },
  close: { label: 'Close', accelerator: 'Ctrl+W' },
};

/** What the host is told of an entry. One without a label is a separator. */
interface HostEntry {
  label?: string;
  accelerator?: string;
  enabled?: boolean;
  entries?: HostEntry[];
  /** Carried out by the host itself. */
  standard?: StandardItem;
  /** Comes back when the person chooses it. */
  action?: number;
}

/** A menu as the host gets it, and the actions behind it. */
export class HostMenu {
  readonly entries: HostEntry[];
  readonly #actions: (() => void)[] = [];

  constructor(items: MenuItem[] = []) {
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
          const accelerator = known?.accelerator && hostAccelerator(known.accelerator);
          return known ? { standard: item.item, label: item.label ?? known.label, accelerator } : [];
        }
        default: {
          const { label, enabled, accelerator = '' } = item;
          const action = this.#actions.push(item.run) - 1;
          return { label, enabled, accelerator: hostAccelerator(accelerator), action };
        }
      }
    });
  }
}
