import { join } from 'node:path';
import { loadEnvFile } from '../base/envFile.ts';
import type { Shell } from '../shell/contract.ts';
import { resolveReleaseChannel } from './releaseChannel.ts';

/** Settles who we are and where our files lie. The instance lock and every page's profile depend on it. */
export function prepareProcess(
  { app, win32 }: Pick<Shell, 'app' | 'win32'>,
  env = process.env,
  platform = process.platform,
): void {
  loadEnvFile(join(app.getFolder('app'), '.env'), env, { override: false });

  const channel = resolveReleaseChannel(env, app.isPackaged);
  env.HALVORA_CHANNEL = channel;
  env.QUASTEL_APP_CHANNEL = channel;

  app.name = 'Vorlen';
  const folder = channel === 'production' ? 'Vorlen' : `Vorlen-${channel}`;
  app.setUserDataFolder(join(app.getFolder('appData'), folder));
  loadEnvFile(join(app.getFolder('userData'), '.env'), env, { override: false });

  // The pages' automatic theme is to be the light one there, whatever the system prefers.
  if (platform === 'win32') app.setTheme('light');
  win32?.setAppId(`com.brindlelabs.halvora${channel === 'production' ? '' : `.${channel}`}`);
  // A desktop that was started from a console leaves "tty" there.
  if (env.WAYLAND_DISPLAY) env.XDG_SESSION_TYPE = 'wayland';
  // Desktop portals remember permissions by this name.
  if (platform === 'linux') app.setDesktopFileName('halvora.desktop');
}
