import { EventEmitter } from 'node:events';
import type {
  ClipboardContent,
  MenuItem,
  MessageBox,
  Selection,
  ShellTray,
  TrayOptions,
} from './contract.ts';
import { hostAccelerator } from './gtk/accelerator.ts';

export class FakeTray
  extends EventEmitter<{ clicked: []; 'visibility-changed': [visible: boolean] }>
  implements ShellTray
{
  icon: string;
  tooltip: string;
  menu: MenuItem[];
  #isVisible = true;

  constructor(options: TrayOptions) {
    super();
    ({ icon: this.icon, tooltip: this.tooltip, menu: this.menu } = options);
    this.on('visibility-changed', (visible) => {
      this.#isVisible = visible;
    });
  }
  setTooltip(tooltip: string) {
    this.tooltip = tooltip;
  }
  setMenu(items: MenuItem[]) {
    this.menu = items;
  }
  isVisibleToPeople() {
    return this.#isVisible;
  }
  destroy() {
    this.#isVisible = false;
  }
}

export class FakeDialogs {
  /**
   * The person's next answers, first come first served; undefined closes the dialog. Without one a box gets its
   * default, and a file dialog is closed.
   */
  readonly answers: (number | string | string[] | undefined)[] = [];

  async showMessage(box: MessageBox) {
    return this.#button(box);
  }
  showMessageAndWait(box: MessageBox) {
    return this.#button(box);
  }
  async openFiles(_dialog: object) {
    return (this.answers.shift() as string[] | undefined) ?? [];
  }
  async openFolder(_dialog: object) {
    return this.answers.shift() as string | undefined;
  }
  async saveFile(_dialog: object) {
    return this.answers.shift() as string | undefined;
  }
  #button({ buttons = ['OK'], defaultButton = 0, cancelButton = buttons.length - 1 }: MessageBox) {
    if (this.answers.length === 0) return defaultButton;
    return (this.answers.shift() as number | undefined) ?? cancelButton;
  }
}

export class FakeClipboard {
  /** What is on it; a test that plays another program sets it here. */
  readonly contents: Record<Selection, ClipboardContent> = { clipboard: {}, primary: {} };
  /** What `timesRead` answers: other programs read at once, and some of them twice. */
  readings: number | undefined = 2;

  async readText(selection: Selection = 'clipboard') {
    return this.contents[selection].text ?? '';
  }
  async readAll() {
    return this.contents.clipboard;
  }
  async write(content: ClipboardContent, selection: Selection = 'clipboard') {
    this.contents[selection] = structuredClone(content);
  }
  async timesRead(_windowId?: number) {
    return this.readings;
  }
  async isReadInVain(_windowId: number) {
    return false;
  }
  async outlive() {}
}

export class FakeShortcuts {
  /** Keys that another program holds. */
  readonly taken = new Set<string>();
  readonly held = new Map<string, () => void>();

  /** The name under which a key is held; there are several ways to write one. */
  find = (accelerator: string) =>
    [...this.held.keys()].find((name) => hostAccelerator(name) === hostAccelerator(accelerator));

  async register(accelerator: string, pressed: () => void) {
    if (!hostAccelerator(accelerator) || this.taken.has(accelerator)) return false;
    this.unregister(accelerator);
    this.held.set(accelerator, pressed);
    return true;
  }
  unregister(accelerator: string) {
    this.held.delete(this.find(accelerator) ?? '');
  }
  unregisterAll() {
    this.held.clear();
  }
  isRegistered(accelerator: string) {
    return this.find(accelerator) !== undefined;
  }
}

export class FakeOpener {
  /** When set, nothing can be opened, for this reason. */
  failure: string | undefined;

  async openAddress(_address: string) {
    this.#open();
  }
  async openPath(_path: string) {
    this.#open();
  }
  async showInFolder(_path: string) {
    this.#open();
  }
  #open() {
    if (this.failure) throw new Error(this.failure);
  }
}

export class FakeSecrets {
  readonly entries = new Map<string, string>();
  readonly #hasKeyring: boolean;

  constructor(hasKeyring: boolean) {
    this.#hasKeyring = hasKeyring;
  }
  async canEncrypt() {
    return this.#hasKeyring;
  }
  /** Not the text itself, so that a test notices what was stored in the clear. */
  async encrypt(text: string): Promise<Uint8Array> {
    this.#need();
    return Buffer.from(text).map((byte) => byte ^ 0x5a);
  }
  async decrypt(bytes: Uint8Array) {
    this.#need();
    return Buffer.from(bytes.map((byte) => byte ^ 0x5a)).toString();
  }
  async readSecret(name: string) {
    this.#need();
    return this.entries.get(name);
  }
  async writeSecret(name: string, value: string) {
    this.#need();
    this.entries.set(name, value);
  }
  #need() {
    if (!this.#hasKeyring) throw new Error('This desktop has no keyring');
  }
}
