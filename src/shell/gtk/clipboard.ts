import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { ClipboardContent, ShellClipboard } from '../contract.ts';
import { frames } from './frames.ts';
import { type HostArguments, type HostConnection, HostEndedError } from './hostConnection.ts';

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

  let nextHost = Promise.withResolvers<void>();
  /** A text may be just on its way: when the host dies, the next one is asked. */
  const ask = async <Answer = void>(command: string, args?: HostArguments): Promise<Answer> => {
    try {
      return await host.call<Answer>(`clipboard.${command}`, args);
    } catch (error) {
      if (!(error instanceof HostEndedError)) throw error;
      await nextHost.promise;
      return ask(command, args);
    }
  };
  // With the host its content went from the clipboard.
  host.on('started', async () => {
    theirs = undefined;
    try {
      const lost = ours;
      const found = lost && (await host.call<ClipboardContent | undefined>('clipboard.readAll'));
      // Something newer may have been written meanwhile.
      if (lost && ours === lost) {
        if (isEmpty(found)) await host.call('clipboard.write', { ...lost });
        else forget();
      }
      nextHost.resolve();
      nextHost = Promise.withResolvers();
    } catch {
      // It ended again, and the next one will be told.
    }
  });

  return {
    readText: async (selection) => (await ask<string | undefined>('readText', { selection })) ?? '',
    async readAll() {
      if (ours) return ours;
      theirs ??= ask('readAll');
      const found = await theirs;
      if (isEmpty(found)) theirs = undefined; // Wayland may only have refused it for now
      return found;
    },
    async write(content, selection) {
      if (selection !== 'primary') {
        forget();
        ours = content;
      }
      await ask('write', { ...content, selection });
    },
    timesRead: (window) => ask('timesRead', { window }),
    isReadInVain: (window) => ask('isReadInVain', { window }),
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
