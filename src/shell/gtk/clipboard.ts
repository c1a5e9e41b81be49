import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { ClipboardContent, ShellClipboard } from '../contract.ts';
import { frames } from './frames.ts';
import type { HostConnection } from './hostConnection.ts';

export function createClipboard(host: HostConnection, environment = process.env): ShellClipboard {
  /** What we have put on the clipboard, until somebody copies something else. */
  let ours: ClipboardContent | undefined;
  /** What others have put there, once it was read. */
  let theirs: Promise<ClipboardContent | undefined> | undefined;
  const forget = () => {
    ours = undefined;
    theirs = undefined;
  };
  host.on('clipboard.changed', forget);

  const readAll = async () => {
    if (ours) return ours;
    theirs ??= host.call('clipboard.readAll');
    const found = await theirs;
    if (isEmpty(found)) theirs = undefined; // Wayland may only have refused it for now
    return found;
  };
  const write = (content: ClipboardContent) => {
    forget();
    ours = content;
    return host.call('clipboard.write', { ...content });
  };
  // With the host its content went from the clipboard.
  host.on('started', () => {
    theirs = undefined;
    const lost = ours;
    if (!lost) return;
    host
      .call<ClipboardContent | undefined>('clipboard.readAll')
      .then((found) => {
        if (ours !== lost) return; // something newer was written meanwhile
        return isEmpty(found) ? write(lost) : forget();
      })
      .catch(() => {}); // the host ended again, and the next one will be told
  });

  return {
    readText: async (selection) =>
      (await host.call<string | undefined>('clipboard.readText', { selection })) ?? '',
    readAll,
    async write(content, selection) {
      if (selection === 'primary') await host.call('clipboard.write', { ...content, selection });
      else await write(content);
    },
    timesRead: (window) =>
      host.call<number | undefined>('clipboard.timesRead', { window }).catch(() => undefined), // it ended
    async outlive() {
      if (!ours || isEmpty(ours) || (await host.call('clipboard.handOver'))) return;
      const keeper = spawn('/usr/bin/python3', ['-Es', '-m', 'host.clipboard_keeper'], {
        cwd: import.meta.dirname,
        env: environment,
        stdio: ['pipe', 'pipe', 'ignore'],
        detached: true,
      });
      keeper.stdin.on('error', () => {}); // it failed, and its output ends
      for (const part of frames.encode(ours)) keeper.stdin.write(part);
      keeper.stdin.end();
      await once(keeper.stdout.resume(), 'end');
      keeper.unref();
    },
  };
}

const isEmpty = (content?: ClipboardContent) =>
  content?.text === undefined && Object.keys(content?.formats ?? {}).length === 0;
