import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { ShellOpener } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createOpener(host: HostConnection): ShellOpener {
  const openAddress = async (address: string) => {
    await host.call('opener.open', { address: new URL(address).href });
  };
  const openPath = async (path: string) => {
    await stat(path); // its failure names what is missing
    await openAddress(pathToFileURL(path).href);
  };
  return {
    openAddress,
    openPath,
    async showInFolder(path) {
      await stat(path);
      // Not every desktop has a file manager that can mark a file.
      await host
        .call('opener.showInFolder', { address: pathToFileURL(path).href })
        .catch(() => openPath(dirname(path)));
    },
  };
}
