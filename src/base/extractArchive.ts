/*
 * Unpacks an archive in two passes: names and link targets are checked against the destination
 * first, and content is written after that. The ending of the file name picks the way: the `tar`
 * library unpacks tar files, zip entries are written one by one here, and bzip2 first goes through
 * a separate process that leaves a tar file beside the archive. A failure on any of these ways
 * comes out as one error with a prefix, and the original as its `cause`.
 */
import { createWriteStream } from 'node:fs';
import { mkdir, rm, symlink } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { text } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { Entry } from 'yauzl';
import { runTool, type ToolError } from './runTool.ts';

const FILE_KIND = 0o170000;
const SYMBOLIC_LINK = 0o120000;

const BZIP2_PROGRAM = join(import.meta.dirname, 'unpackBzip2.ts');
const BZIP2_LIMIT_MS = 300_000;

/** Unpacks a tar or zip archive. One that names a place outside the destination is refused as a whole. */
export async function extractArchive(archive: string, destination: string): Promise<void> {
  const isTar = /\.(tar\.gz|tgz|tar\.bz2)$/.test(archive);
  try {
    if (archive.endsWith('.bz2')) await extractBzip2(archive, destination);
    else await (isTar ? extractTar(archive, destination) : extractZip(archive, destination));
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    throw new Error(`${isTar ? 'Extraction' : 'Zip extraction'} failed: ${message}`, { cause: error });
  }
}

/** `way` leads from the destination to the place that the entry `name` writes or points to. */
function refuseOutside(destination: string, name: string, ...way: string[]): void {
  const path = relative(destination, resolve(destination, ...way));
  // A place above the destination gives `..` or `../x`, and one on another Windows drive an
  // absolute path. The separator is part of the check so that a file called `..notes` passes. The
  // destination itself gives an empty path and passes too.
  if (path === '..' || path.startsWith(`..${sep}`) || isAbsolute(path)) {
    throw new Error(`the archive names a place outside its folder: ${name}`);
  }
}

async function extractTar(archive: string, destination: string): Promise<void> {
  const tar = await import('tar');
  const places: Array<[name: string, ...way: string[]]> = [];
  await tar.list({
    file: archive,
    strict: true,
    onReadEntry: ({ path, type, linkpath = '' }) => {
      places.push([path, path]);
      // A hard link's target counts from the root of the archive, a symbolic link's from the
      // folder that the link lies in: `lib/current` with the target `../bin/server` means
      // `bin/server`.
      if (type === 'Link') places.push([path, linkpath]);
      if (type === 'SymbolicLink') places.push([path, dirname(path), linkpath]);
    },
  });
  for (const [name, ...way] of places) refuseOutside(destination, name, ...way);
  // Without `strict` a file that can't be written is only a warning.
  await tar.extract({ file: archive, cwd: destination, strict: true });
}

/** Node unpacks every other kind itself. */
async function extractBzip2(archive: string, destination: string): Promise<void> {
  // `model.tar.bz2` becomes `model.tar` in the same folder.
  const unpacked = archive.slice(0, -'.bz2'.length);
  try {
    await runTool(process.execPath, [BZIP2_PROGRAM, archive, unpacked], { limitMs: BZIP2_LIMIT_MS }).catch(
      ({ complaint, message }: ToolError) => {
        throw new Error(complaint?.trim() || message);
      },
    );
    await extractTar(unpacked, destination);
  } finally {
    // Runs after a failure too, when the file may not exist yet; `force` accepts that.
    await rm(unpacked, { force: true });
  }
}

async function extractZip(archive: string, destination: string): Promise<void> {
  const { openPromise } = await import('yauzl');
  // With `autoClose` the file would be closed once the last entry is listed, but the contents are
  // read after that.
  const zip = await openPromise(archive, { lazyEntries: true, autoClose: false });
  try {
    const entries = await Array.fromAsync(zip.eachEntry());
    for (const { fileName } of entries) refuseOutside(destination, fileName, fileName);

    const links: Array<{ path: string; target: string }> = [];
    for (const entry of entries.filter(isLink)) {
      // A zip keeps a link's target as the content of its entry, so it must be read before it can
      // be checked.
      const target = await text(await zip.openReadStreamPromise(entry));
      refuseOutside(destination, entry.fileName, dirname(entry.fileName), target);
      links.push({ path: join(destination, entry.fileName), target });
    }
    for (const entry of entries) {
      const path = join(destination, entry.fileName);
      // Comes before the links are skipped, as their folders must exist later on. It also covers
      // archives that list `bin/server` without an entry for `bin/`.
      await mkdir(entry.fileName.endsWith('/') ? path : dirname(path), { recursive: true });
      if (entry.fileName.endsWith('/') || isLink(entry)) continue;
      // An existing file would keep its old mode, and an existing link would be written through.
      await rm(path, { force: true });
      // 0o100755 gives 0o755. An entry without a Unix mode gives 0, so 0o666 less the umask
      // applies.
      const mode = modeOf(entry) & 0o777 || 0o666;
      await pipeline(
        await zip.openReadStreamPromise(entry),
        checked(entry),
        createWriteStream(path, { mode }),
      );
    }
    // Last, so that no file is written through one.
    for (const { path, target } of links) {
      // `symlink` fails if the path is taken.
      await rm(path, { force: true });
      await symlink(target, path);
    }
  } finally {
    zip.close();
  }
}

const modeOf = (entry: Entry): number => entry.externalFileAttributes >>> 16;
/**
 * 0o120777 & 0o170000 is 0o120000, a link; 0o100644 gives 0o100000, a regular file.
 */
const isLink = (entry: Entry): boolean => (modeOf(entry) & FILE_KIND) === SYMBOLIC_LINK;

const checked = (entry: Entry) =>
  async function* (chunks: AsyncIterable<Buffer>) {
    const { crc32 } = await import('node:zlib'); // takes 10 ms, and few ever unpack anything
    let sum = 0;
    for await (const chunk of chunks) {
      sum = crc32(chunk, sum);
      yield chunk;
    }
    // Known after the last chunk, when the content has already been passed on to the file. An
    // empty entry leaves `sum` at 0, which is the CRC-32 of no bytes.
    if (sum !== entry.crc32) throw new Error(`${entry.fileName} is damaged`);
  };
