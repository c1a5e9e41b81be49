import { EnvironmentManager } from '../src/base/environmentManager.ts';
import { createHotkeys } from '../src/hotkeys/createHotkeys.ts';
import { needsNativeListener } from '../src/hotkeys/hotkeyKinds.ts';
import { LinuxKeyManager } from '../src/hotkeys/listeners/linuxKeyManager.ts';
import type { Sender, ShellWindow } from '../src/shell/contract.ts';
import { WindowManager } from '../src/windows/windowManager.ts';
import { openTestShell } from './shell.ts';

/** A dictation page that sends back whatever it is told. */
const PAGE = `<script>
  for (const event of ['start-dictation', 'stop-dictation', 'toggle-dictation', 'cancel-hotkey-pressed'])
    bridge.listen(event, () => bridge.request(event, []));
</script>`;

/** The hotkeys of a new user on a desktop of their own, with a dictation page that listens. */
export async function openHotkeys() {
  const run = await openTestShell({ 'index.html': PAGE });
  // Here the key listener looks for its keyboard, and the hotkeys for what the desktop can do.
  Object.assign(process.env, { DISPLAY: run.desktop.env.DISPLAY, XDG_SESSION_TYPE: 'x11' });
  const settings = new EnvironmentManager(run.folder, {});
  const windowManager = new WindowManager(run.shell);
  const listener = new LinuxKeyManager();
  const hotkeys = createHotkeys(run.shell, settings, windowManager, { listener });
  await windowManager.createMainWindow();
  const sender: Sender = { window: windowManager.mainWindow as ShellWindow, address: '' };
  return {
    ...run,
    settings,
    hotkeys,
    /** Whether whoever has to hear the hotkey does. */
    isReady() {
      const hotkey = hotkeys.requests.getActiveDictationKey(sender) as string;
      return listener.serves(hotkey) === needsNativeListener(hotkey, settings.getActivationMode());
    },
    sender,
    async close() {
      hotkeys.stop();
      await run.close();
    },
  };
}
