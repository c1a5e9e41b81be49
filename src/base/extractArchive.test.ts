/*
 * Runs `extractArchive` on archives built on the spot: zips put together byte by byte, tarballs
 * made with `tar`, and files of plain garbage. `beforeEach` prepares the destination that the
 * tests unpack into. Where an archive leads outside, a test checks both the error and that the
 * destination is still empty, since such an archive has to be turned down before anything is
 * written.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { crc32 } from 'node:zlib';
import { create } from 'tar';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { extractArchive } from './extractArchive.ts';

let folder: string;
let destination: string;

beforeEach(() => {
  folder = temporaryFolder();
  // Two levels below `folder`, so that `../evil` would land in `a/evil` and a link to `../..`
  // would lead to `folder`, where the tests can look.
  destination = join(folder, 'a', 'destination');
  mkdirSync(destination, { recursive: true });
});

interface ZipEntry {
  name: string;
  text: string;
  mode?: number;
  checksum?: number;
}

/** The plainest zip there is: nothing packed, Unix modes. */
function zip(entries: ZipEntry[]): string {
  const files: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, text, mode = 0o100644, checksum = crc32(text) } of entries) {
    // These 26 bytes are the same in a file's local header and in its directory record, so one
    // buffer serves both. The packing method at offset 4 stays 0, which means stored.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt32LE(checksum, 10);
    // Packed and unpacked size are equal. Both count characters, not bytes, so names and texts
    // have to be ASCII.
    common.writeUInt32LE(text.length, 14);
    common.writeUInt32LE(text.length, 18);
    common.writeUInt16LE(name.length, 22);
    const file = Buffer.concat([Buffer.from('PK\x03\x04'), common, Buffer.from(name + text)]);
    const rest = Buffer.alloc(14);
    // The Unix mode sits in the upper 16 bits. `<<` gives a signed number, negative for 0o100644,
    // which `writeUInt32LE` would reject; `>>> 0` turns it into 0x81A40000.
    rest.writeUInt32LE((mode << 16) >>> 0, 6);
    rest.writeUInt32LE(offset, 10);
    // The \x03 marks the entry as made on Unix, which is what gives the upper attribute bits their
    // meaning as a mode.
    directory.push(Buffer.from('PK\x01\x02\x14\x03'), common, rest, Buffer.from(name));
    files.push(file);
    offset += file.length;
  }
  const end = Buffer.alloc(18);
  end.writeUInt16LE(entries.length, 4);
  end.writeUInt16LE(entries.length, 6);
  end.writeUInt32LE(Buffer.concat(directory).length, 8);
  end.writeUInt32LE(offset, 12);
  const path = join(folder, 'archive.zip');
  writeFileSync(path, Buffer.concat([...files, ...directory, Buffer.from('PK\x05\x06'), end]));
  return path;
}

const PROGRAM = { name: 'bin/server', text: 'run', mode: 0o100755 };
const LINK = 0o120777;

test('unpacks a zip with its folders, programs and links, over what is there', async () => {
  // Longer than its replacement, so that a leftover of the old text would show.
  writeFileSync(join(destination, 'notes.txt'), 'an older and longer text');
  const archive = zip([
    { name: 'lib/', text: '', mode: 0o40755 },
    { name: 'notes.txt', text: 'new' },
    PROGRAM,
    { name: 'lib/current', text: '../bin/server', mode: LINK },
  ]);
  await extractArchive(archive, destination);
  expect(readFileSync(join(destination, 'notes.txt'), 'utf8')).toBe('new');
  expect(readFileSync(join(destination, 'lib/current'), 'utf8')).toBe('run');
  expect(statSync(join(destination, 'bin/server')).mode & 0o700).toBe(0o700);
});

// `PROGRAM` comes first in each archive: an unpacker that checked entry by entry would have
// written it before it met the bad one.
test.each<[string, ZipEntry[]]>([
  ['a parent folder', [PROGRAM, { name: '../evil', text: '!' }]],
  ['an absolute path', [PROGRAM, { name: '/tmp/evil', text: '!' }]],
  [
    'a link to a parent folder',
    [PROGRAM, { name: 'lib', text: '../..', mode: LINK }, { name: 'lib/evil', text: '!' }],
  ],
  ['a link to an absolute path', [PROGRAM, { name: 'lib', text: '/etc', mode: LINK }]],
])('refuses a zip that names %s, and writes none of it', async (_what, entries) => {
  await expect(extractArchive(zip(entries), destination)).rejects.toThrow(/^Zip extraction failed: /);
  expect(readdirSync(destination)).toEqual([]);
  expect(existsSync(join(folder, 'a', 'evil'))).toBe(false);
});

test('a damaged zip is a failure', async () => {
  const archive = zip([{ name: 'model.bin', text: 'bytes', checksum: 1 }]);
  await expect(extractArchive(archive, destination)).rejects.toThrow('model.bin is damaged');
});

test('a damaged bzip2 archive is a failure of one line, and leaves nothing', async () => {
  const archive = join(folder, 'model.tar.bz2');
  // Starts like a real bzip2 file with its first block, then turns to garbage.
  writeFileSync(archive, 'BZh91AY&SYgarbage garbage garbage');
  // `.` matches no line break, and `$` without the `m` flag just the very end, so a message of
  // several lines would not pass.
  await expect(extractArchive(archive, destination)).rejects.toThrow(/^Extraction failed: .+$/);
  expect([readdirSync(destination), existsSync(join(folder, 'model.tar'))]).toEqual([[], false]);
});

async function tarball(content: string[]): Promise<string> {
  const file = join(folder, 'archive.tar.gz');
  await create({ file, cwd: join(folder, 'source'), gzip: true, preservePaths: true }, content);
  return file;
}

test('unpacks a tar archive', async () => {
  mkdirSync(join(folder, 'source/bin'), { recursive: true });
  writeFileSync(join(folder, 'source/bin/server'), 'run', { mode: 0o755 });
  symlinkSync('bin/server', join(folder, 'source/current'));
  await extractArchive(await tarball(['bin', 'current']), destination);
  expect(readFileSync(join(destination, 'current'), 'utf8')).toBe('run');
});

test.each(['../evil', 'link'])(
  'refuses a tar archive that leads outside by %s, and writes none of it',
  async (name) => {
    mkdirSync(join(folder, 'source'));
    writeFileSync(join(folder, 'source/good'), 'good');
    writeFileSync(join(folder, 'evil'), '!');
    // Made in both runs, but archived just when `name` is `link`. That entry's own path is inside
    // the destination; its target is what leads out.
    symlinkSync('../../..', join(folder, 'source/link'));
    const archive = await tarball(['good', name]);
    await expect(extractArchive(archive, destination)).rejects.toThrow(/^Extraction failed: .*outside/);
    expect(readdirSync(destination)).toEqual([]);
  },
);

test('an archive that is none is a failure', async () => {
  writeFileSync(join(folder, 'broken.tgz'), 'not found');
  await expect(extractArchive(join(folder, 'broken.tgz'), destination)).rejects.toThrow(
    'Extraction failed: ',
  );
});
