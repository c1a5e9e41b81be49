/*
 * Describes the machine for telemetry from the os module, the environment and, on Linux,
 * /etc/os-release. Linux adds three properties of its own; elsewhere they are absent.
 */
import os from 'node:os';
import { parseEnvFile } from '../base/envFile.ts';
import { readText } from '../base/files.ts';
import type { EventProperties } from './common/telemetryChannels.ts';

const NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };
const ARCHITECTURES = ['arm64', 'x64', 'arm', 'ia32'];

/** What every event tells of the machine. */
export function platformProperties(env = process.env, platform = process.platform): EventProperties {
  // Linux names there the day on which somebody built its kernel.
  const version = platform === 'linux' ? os.release() : os.version();
  // The major version is the first number in the text with at most one decimal part:
  // '6.8.0-45-generic' gives '6.8', and 'Windows 11 Pro' gives '11'.
  return {
    app_channel: env.APP_CHANNEL || env.QUASTEL_APP_CHANNEL || 'unknown',
    platform,
    platform_name: NAMES[platform] ?? 'Unknown',
    os_version: version,
    os_version_major: /\d+(\.\d+)?/.exec(version)?.[0] ?? 'unknown',
    arch: ARCHITECTURES.includes(process.arch) ? process.arch : 'unknown',
    ...(platform === 'linux' && linuxProperties(env)),
  };
}

function linuxProperties(env: NodeJS.ProcessEnv): EventProperties {
  const session = env.XDG_SESSION_TYPE?.toLowerCase() ?? '';
  // The first variable that is set decides, so APPIMAGE goes before SNAP, and a package that sets
  // none of them is 'unknown'.
  const format = env.APPIMAGE ? 'appimage' : env.SNAP ? 'snap' : env.FLATPAK_ID ? 'flatpak' : 'unknown';
  return {
    linux_distro: linuxDistribution(),
    linux_desktop_session: ['wayland', 'x11'].includes(session) ? session : 'unknown',
    package_format: format,
  };
}

function linuxDistribution(): string | undefined {
  // An unreadable file counts as an empty one; then neither name is found and the result is
  // undefined.
  const { ID, NAME } = parseEnvFile(readText('/etc/os-release') ?? '');
  return ID || NAME;
}
