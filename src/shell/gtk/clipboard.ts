import type { Selection, ShellClipboard } from '../contract.ts';
import type { HostConnection } from './hostConnection.ts';

export function createClipboard(host: HostConnection): ShellClipboard {
  // Some programs answer any format with what they have: only what is offered may be asked for.
  const targets = (selection?: Selection) => host.call<string[]>('clipboard.targets', { selection });
  const read = (target: string, selection?: Selection) =>
    host.call<Uint8Array | undefined>('clipboard.read', { selection, target });

  return {
    formats: async (selection) => mimeTypes(await targets(selection)),
    readText: async (selection) =>
      (await host.call<string | undefined>('clipboard.readText', { selection })) ?? '',
    async readHtml(selection) {
      const target = (await targets(selection)).find((name) => /^text\/html\b/.test(name));
      const bytes = target && (await read(target, selection));
      return bytes ? decodeHtml(bytes) : '';
    },
    async readImage(selection) {
      const images = (await targets(selection)).filter((name) => name.startsWith('image/'));
      if (images.includes('image/png')) return read('image/png', selection);
      return images.length > 0 ? host.call('clipboard.readAsPng', { selection }) : undefined;
    },
    async write({ text, html, image }, selection) {
      const formats = {
        ...(html !== undefined && { 'text/html': Buffer.from(html) }),
        ...(image && { 'image/png': image }),
      };
      await host.call('clipboard.write', { selection, text, formats });
    },
    async clear(selection) {
      await host.call('clipboard.clear', { selection });
    },
    timesRead: (window) => host.call('clipboard.timesRead', { window }),
  };
}

/** X11 programs also offer text under names of their own, and say the encoding in the type. */
export function mimeTypes(targets: string[]): string[] {
  const textTargets = ['UTF8_STRING', 'STRING', 'TEXT', 'COMPOUND_TEXT'];
  const types = targets.map((target) =>
    textTargets.includes(target) ? 'text/plain' : target.replace(/;.*/, ''),
  );
  return [...new Set(types)].filter((type) => type.includes('/'));
}

/** Some browsers offer HTML as UTF-16 behind a byte order mark, and some programs end it with a zero. */
function decodeHtml(bytes: Uint8Array): string {
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe;
  return new TextDecoder(isUtf16 ? 'utf-16le' : 'utf-8').decode(bytes).replace(/\0+$/, '');
}
