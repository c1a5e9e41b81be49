import type { ClipboardContent, Selection, ShellClipboard } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createClipboard(host: HostConnection): ShellClipboard {
  /** What is on the clipboard, once it was read or written and until somebody copies. */
  let content: Promise<ClipboardContent | undefined> | undefined;
  host.on('clipboard.changed', () => {
    content = undefined;
  });

  return {
    readText: async (selection) =>
      (await host.call<string | undefined>('clipboard.readText', { selection })) ?? '',
    readAll() {
      content ??= host.call('clipboard.readAll');
      return content;
    },
    async write({ text, formats }, selection: Selection = 'clipboard') {
      if (selection === 'clipboard') content = Promise.resolve({ text, formats });
      await host.call('clipboard.write', { selection, text, formats });
    },
    timesRead: (window) => host.call('clipboard.timesRead', { window }),
  };
}
