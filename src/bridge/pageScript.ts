import type { PagePort } from '../shell/contract.ts';
import type { Table } from './channels.ts';

/**
 * Builds the page's `bridge`, its only road out. It runs in the page, sent there as text: nothing from
 * outside this function exists for it.
 */
function installBridge(port: PagePort, rows: Table, platform: string): void {
  const members: Record<string, unknown> = { getPlatform: () => platform };
  for (const [name, row] of Object.entries(rows)) {
    if (row.kind === 'event') {
      members[name] = (callback: unknown) => {
        if (typeof callback !== 'function') return () => {};
        return port.listen(row.channel, (...payload) => {
          if (row.form === 'signal') callback();
          else if (row.form === 'payload') callback(payload[0]);
          else callback({}, ...payload);
        });
      };
    } else {
      members[name] = (...args: unknown[]) => port[row.kind](row.channel, args.slice(0, row.parameters));
    }
  }
  Object.defineProperty(globalThis, 'bridge', { value: Object.freeze(members), enumerable: true });
}

/** What `shell.channels.setPageScript` wants: the source of a function that gets the page's port. */
export const pageScript = (rows: Table, platform: string = process.platform): string =>
  `(port) => (${installBridge})(port, ${JSON.stringify(rows)}, ${JSON.stringify(platform)})`;
