import { debugLogger } from '../../base/debugLogger.ts';
import { runTool } from '../../base/runTool.ts';
import type { ShellMac } from '../../shell/contract.ts';

/** An answer lasts as long, and so does the peace after a dialog. */
const ACCESSIBILITY_CHECK_TTL_MS = 5000;

const DIALOG_TEXT = `🔒 Vorlen needs Accessibility permissions, but it looks like you may have OLD PERMISSIONS from a previous version.

❗ COMMON ISSUE: If you've rebuilt/reinstalled Vorlen, the old permissions may be "stuck" and preventing new ones.

🔧 To fix this:
1. Open System Settings → Privacy & Security → Accessibility
2. Look for ANY old "Vorlen" entries and REMOVE them (click the - button)
3. Also remove any entries that say "node" or have unclear names
4. Click the + button and manually add the NEW Vorlen app
5. Make sure the checkbox is enabled
6. Restart Vorlen

⚠️ This is especially common during development when rebuilding the app.

📝 Without this permission, text will only copy to clipboard (no automatic pasting).

Would you like to open System Settings now?`;

/** What `open` is given to show where the permission is, from the best to the oldest. */
const SETTINGS = [
  ['x-apple.systempreferences:com.apple.preference.security?Privacy_Accessibility'],
  ['-b', 'com.apple.systempreferences'],
  ['/System/Library/PreferencePanes/Security.prefPane'],
  ['-a', 'System Preferences'],
  ['-a', 'System Settings'],
];
const OPEN_LIMIT_MS = 10_000;
/** A person reads it. */
const DIALOG_LIMIT_MS = 3_600_000;

/** Whether macOS lets us press keys in other applications. Other systems ask nobody. */
export class AccessibilityPermission {
  readonly #mac: Pick<ShellMac, 'isAccessibilityTrusted'> | undefined;
  readonly #env: NodeJS.ProcessEnv;
  #known: { isTrusted: boolean; at: number } | undefined;

  constructor(mac: Pick<ShellMac, 'isAccessibilityTrusted'> | undefined, env = process.env) {
    this.#mac = mac;
    this.#env = env;
  }

  /** Unless silent, a denial is explained, though not at every question. */
  checkAccessibilityPermissions(silent = false): boolean {
    if (!this.#mac) return true;
    if (silent) return this.#mac.isAccessibilityTrusted(false);
    if (this.#known && performance.now() - this.#known.at < ACCESSIBILITY_CHECK_TTL_MS) {
      return this.#known.isTrusted;
    }
    const isTrusted = this.#mac.isAccessibilityTrusted(false);
    this.#known = { isTrusted, at: performance.now() };
    if (!isTrusted) void this.showAccessibilityDialog();
    return isTrusted;
  }

  /** The system itself offers to allow it. */
  prompt(): boolean {
    return this.#mac?.isAccessibilityTrusted(true) ?? true;
  }

  /** To be called when a key could not be pressed: the permission may be gone. */
  forget(): void {
    this.#known = undefined;
  }

  async showAccessibilityDialog(): Promise<void> {
    const message = DIALOG_TEXT.replace(/["\\]/g, '\\$&');
    const buttons = 'buttons {"Cancel", "Open System Settings"} default button "Open System Settings"';
    const dialog = ['-e', `display dialog "${message}" ${buttons}`];
    try {
      await runTool('osascript', dialog, { limitMs: DIALOG_LIMIT_MS, env: this.#env });
    } catch {
      return; // "Cancel" is a failure, too
    }
    await this.openSystemSettings();
  }

  async openSystemSettings(): Promise<void> {
    for (const args of SETTINGS) {
      try {
        await runTool('open', args, { limitMs: OPEN_LIMIT_MS, env: this.#env });
        return;
      } catch (error) {
        debugLogger.debug('The settings could not be opened', { args, error }, 'clipboard');
      }
    }
  }
}
