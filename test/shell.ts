import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { PageMessage } from '../src/shell/contract.ts';
import { createGtkShell } from '../src/shell/gtk/gtkShell.ts';
import { type DesktopOptions, startDesktop } from './desktop/desktop.ts';

export type TestShell = Awaited<ReturnType<typeof openTestShell>>;

/**
 * The real shell on a desktop of its own, serving pages that a test gives as texts. They find a `bridge` that may
 * use any channel: `bridge.request('channel', […])`.
 */
export async function openTestShell(pages: Record<string, string>, options?: DesktopOptions) {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorlen-pages-'));
  for (const [name, content] of Object.entries(pages)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
  const desktop = await startDesktop(options);
  const shell = createGtkShell({ pages: folder, environment: desktop.env });
  shell.app.setUserDataFolder(path.join(desktop.home, 'user-data'));
  const messages: PageMessage[] = [];
  const offerEverything = () => shell.channels.setPageScript('(port) => { globalThis.bridge = port; }');
  const serve = () =>
    shell.channels.serve((message) => {
      messages.push(message);
      return message.args[0];
    });
  offerEverything();
  serve();
  await shell.app.start();
  return {
    desktop,
    shell,
    /** All that pages have sent; each request was answered with its first argument. */
    messages,
    /** Put back what a test has changed. */
    offerEverything,
    serve,
    async close() {
      shell.disconnect();
      await desktop.close();
      rmSync(folder, { recursive: true });
    },
  };
}
