/*
 * Opens the application's storage on a fake shell, so that tests can call its channels as a page
 * would and see what the windows were sent. Requests go from `page` through the registered
 * handlers, and `news` takes its answer from the calls the shell has recorded. Handing in the same
 * `userData` again opens on the same folder.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { SecretCrypto } from '../src/base/secretCrypto.ts';
import type { PageSide, RequestRow } from '../src/bridge/channels.ts';
import { IPCHandlers } from '../src/bridge/ipcHandlers.ts';
import { createFakeShell, type FakeWindow } from '../src/shell/fake.ts';
import { createStorage } from '../src/storage/createStorage.ts';
import * as transcriptFormats from '../src/transcripts/transcriptFormatter.ts';

type Page = PageSide<ReturnType<typeof createStorage>['channels']>;

const silentEngine = { transcribeAudioBuffer: async () => ({ text: '', chunksTotal: 0 }) };

/** What the application keeps, as a page finds it after a start. */
export async function openStorage(
  userData = mkdtempSync(path.join(tmpdir(), 'vorlen-storage-')),
  engine: Parameters<typeof createStorage>[2] = silentEngine,
) {
  const shell = createFakeShell({ folders: { userData, home: userData } });
  const ipcHandlers = new IPCHandlers(shell);
  const storage = createStorage(
    shell,
    ipcHandlers,
    engine,
    new SecretCrypto(shell.secrets, userData),
    transcriptFormats,
  );
  ipcHandlers.register(storage.channels, storage.requests);
  const window = shell.windows.create({ width: 1, height: 1 }) as FakeWindow;
  await window.page.load();
  const ask = (_: object, member: string) => {
    // A member that has no channel gives undefined instead of a function, as a missing property
    // would.
    const { channel } = (storage.channels as unknown as Record<string, RequestRow>)[member] ?? {};
    return channel && ((...args: unknown[]) => shell.ask(window, channel, ...args));
  };
  return {
    ...storage,
    shell,
    userData,
    page: new Proxy({}, { get: ask }) as Page,
    /** Changes the records behind the application's back. */
    edit(sql: string) {
      // This is a second connection straight to the file, so no handler runs for the change.
      const database = new DatabaseSync(path.join(userData, 'transcriptions.db'));
      database.exec(sql);
      database.close();
    },
    /** What the windows have heard of since the last time. */
    async news() {
      await storage.sidecars.storage();
      // Taking the calls out empties the list, so the next call sees only later ones; calls of
      // other names are dropped with them.
      return shell.calls
        .splice(0)
        .filter(({ name }) => name === 'page.send')
        .map(({ args }) => args);
    },
  };
}
