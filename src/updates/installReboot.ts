import { rmSync, statSync } from 'node:fs';
import { uptime } from 'node:os';
import { dirname, join } from 'node:path';

/** Windows' installer leaves it beside the program when Windows must be restarted before that may run. */
const WINDOWS_INSTALL_REBOOT_MARKER = '.vorlen-install-reboot-required';

interface InstallRebootState {
  required: boolean;
  markerPath: string;
  reason?: 'marker-unreadable' | 'installed-this-boot' | 'restarted';
}

export const getWindowsInstallRebootMarkerPath = (execPath = process.execPath): string =>
  join(dirname(execPath), WINDOWS_INSTALL_REBOOT_MARKER);

/** In doubt it is required: the helper programs must not run in the same boot as their installation. */
export function getWindowsInstallRebootState({
  platform = process.platform,
  isPackaged = false,
  execPath = process.execPath,
  nowMs = Date.now(),
  uptimeSeconds = uptime(),
  fileSystem = { statSync, rmSync } as Pick<typeof import('node:fs'), 'statSync' | 'rmSync'>,
} = {}): InstallRebootState {
  const markerPath = getWindowsInstallRebootMarkerPath(execPath);
  if (platform !== 'win32' || !isPackaged) return { required: false, markerPath };

  let installedAt: number | undefined;
  try {
    installedAt = fileSystem.statSync(markerPath, { throwIfNoEntry: false })?.mtimeMs;
  } catch {
    return { required: true, markerPath, reason: 'marker-unreadable' };
  }
  if (installedAt === undefined) return { required: false, markerPath };
  if (installedAt >= nowMs - Math.max(0, uptimeSeconds) * 1000)
    return { required: true, markerPath, reason: 'installed-this-boot' };

  try {
    fileSystem.rmSync(markerPath);
  } catch {
    // It belongs to the administrator, and does no harm any more.
  }
  return { required: false, markerPath, reason: 'restarted' };
}
