import { runCommand } from '../base/runCommand.ts';

const PROBE_TIMEOUT_MS = 3000;

/** Whose manifests to ask for; each but the first only when those before can't be had. */
export async function feedChannels(
  platform: NodeJS.Platform = process.platform,
  arch: string = process.arch,
  run = runCommand,
): Promise<string[]> {
  if (platform !== 'darwin') return ['latest'];
  return [arch === 'arm64' || (await isTranslated(run)) ? 'latest-arm64' : 'latest-x64', 'latest'];
}

/** Whether Rosetta runs a build for Intel on Apple silicon. An Intel Mac doesn't know the question. */
async function isTranslated(run: typeof runCommand): Promise<boolean> {
  try {
    const { output } = await run('sysctl', ['-n', 'sysctl.proc_translated'], { timeout: PROBE_TIMEOUT_MS });
    return output.trim() === '1';
  } catch {
    return false;
  }
}
