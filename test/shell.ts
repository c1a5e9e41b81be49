import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { PageMessage } from '../src/shell/contract.ts';
import { createGtkShell } from '../src/shell/gtk/gtkShell.ts';
import { type Desktop, type DesktopOptions, startDesktop } from './desktop/desktop.ts';

export type TestShell = Awaited<ReturnType<typeof openTestShell>>;

/**
 * The real shell on a desktop of its own, serving pages that a test gives as texts. They find a `bridge` that may
 * use any channel: `bridge.request('channel', […])`.
 */
export async function openTestShell(
  pages: Record<string, string>,
  { heartbeat, ...options }: DesktopOptions & { heartbeat?: number } = {},
) {
  const folder = mkdtempSync(path.join(tmpdir(), 'vorlen-pages-'));
  for (const [name, content] of Object.entries(pages)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
  const desktop = await startDesktop(options);
  const shell = createGtkShell({ pages: folder, environment: desktop.env, heartbeat });
  shell.app.setUserDataFolder(path.join(desktop.home, 'user-data'));
  const messages: PageMessage[] = [];
  const serve = () => {
    shell.channels.setPageScript('(port) => { globalThis.bridge = port; }');
    shell.channels.serve((message) => {
      messages.push(message);
      return message.args[0];
    });
  };
  serve();
  await shell.app.start();
  return {
    desktop,
    shell,
    /** Where the pages lie. */
    folder,
    /** All that pages have sent; each request was answered with its first argument. */
    messages,
    processes: (text: string) => processesOf(desktop, text),
    /** As it was when it opened, for the next test or a second try. */
    async reset() {
      for (const window of shell.windows.all()) window.destroy();
      shell.shortcuts.unregisterAll();
      serve();
      messages.length = 0;
      await desktop.reset();
    },
    async close() {
      shell.disconnect();
      await desktop.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/** The running programs of a desktop whose command line has this text in it. */
export function processesOf(desktop: Desktop, text: string): number[] {
  return readdirSync('/proc')
    .filter((id) => /^\d+$/.test(id) && read(id, 'cmdline').includes(text))
    .filter((id) => read(id, 'environ').includes(`VORLEN_DESKTOP=${desktop.env.VORLEN_DESKTOP}`))
    .map(Number);
}

/** Some may end with the first one that gets it. */
export function signalAll(desktop: Desktop, text: string, signal: NodeJS.Signals): void {
  for (const id of processesOf(desktop, text)) {
    try {
      process.kill(id, signal);
    } catch {}
  }
}

function read(process: string, file: string): string {
  try {
    return readFileSync(`/proc/${process}/${file}`, 'utf8');
  } catch {
    return ''; // it has ended meanwhile
  }
}
