import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import type { GpuBackend } from '../common/localModelChannels.ts';

/** The builds of the server that are there. They are tried in this order. */
export interface ServerPrograms {
  metal?: string;
  vulkan?: string;
  cpu?: string;
}
export type ServerBuild = NonNullable<GpuBackend> & keyof ServerPrograms;

/** Where the server runs. */
export interface Machine {
  platform: NodeJS.Platform;
  arch: string;
  env: NodeJS.ProcessEnv;
  /** Finds a program that ships with the application. */
  findProgram(name: string): string | undefined;
  /** The first and the last of those that the server may take. */
  ports: [first: number, last: number];
}

export const thisMachine: Machine = {
  platform: process.platform,
  arch: process.arch,
  env: process.env,
  findProgram: resolveBinaryPath,
  ports: [8200, 8220],
};

export const programFile = (name: string, platform = process.platform): string =>
  platform === 'win32' ? `${name}.exe` : name;

/** `installedFolder` is where the build for graphics cards lies, once somebody wanted it. */
export function findServerPrograms(installedFolder: string, machine = thisMachine): ServerPrograms {
  const { platform, arch, findProgram } = machine;
  const firstOf = (...names: string[]) =>
    names.map((name) => findProgram(programFile(name, platform))).find(Boolean);
  const ownBuild = `llama-server-${platform}-${arch}`;
  if (platform === 'darwin') return { metal: firstOf(ownBuild, 'llama-server') };
  const vulkan = join(installedFolder, programFile('llama-server-vulkan', platform));
  return {
    vulkan: existsSync(vulkan) ? vulkan : undefined,
    cpu: firstOf(`${ownBuild}-cpu`, ownBuild, 'llama-server'),
  };
}
