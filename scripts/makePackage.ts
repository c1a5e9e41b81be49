/*
 * Builds an installation of the application and the feed from which it updates. The needed
 * sources, resources, pages and npm packages are copied into a folder named after the version,
 * `current` is linked to it, and a shell script beside it starts whatever `current` points at. The
 * same version folder is then packed into an archive, whose checksum and size go into a YAML file
 * in the feed. Without an acceptable feed address nothing is removed or written.
 */
import { createHash } from 'node:crypto';
import {
  constants,
  cpSync,
  mkdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { create } from 'tar';
import { stringify } from 'yaml';
import packageJson from '../package.json' with { type: 'json' };
import { isLoopbackHost } from '../src/base/common/hostPolicy.ts';

const { values } = parseArgs({
  options: {
    feed: { type: 'string', default: '' },
    version: { type: 'string', default: packageJson.version },
    to: { type: 'string', default: 'dist/package' },
  },
});
// What comes from there will run, so nobody on the way may change it; a test's own feed lies on this machine.
const address = URL.parse(values.feed);
if (address?.protocol !== 'https:' && !isLoopbackHost(address?.hostname ?? '')) {
  console.error('Say where its updates will lie: npm run package -- --feed=https://…');
  process.exit(1);
}

const root = dirname(import.meta.dirname);
const target = resolve(root, values.to);
const installation = join(target, 'vorlen');
const application = join(installation, 'versions', values.version);
const feed = join(target, 'feed');
for (const former of [installation, feed]) rmSync(former, { recursive: true, force: true });
mkdirSync(application, { recursive: true });

// The address is kept with exactly one slash at its end, whether it was given with none or
// several. `type` makes Node load the sources as ES modules.
writeFileSync(
  join(application, 'package.json'),
  JSON.stringify({
    name: packageJson.name,
    version: values.version,
    type: 'module',
    updateFeed: values.feed.replace(/\/*$/, '/'),
  }),
);
for (const path of ['src', 'resources', 'dist/pages', ...packages()]) {
  const from = join(root, path);
  // Where the file system can, the copies share their blocks with the originals; elsewhere they
  // are plain copies.
  cpSync(from, join(application, path), {
    recursive: true,
    mode: constants.COPYFILE_FICLONE,
    // The filter is asked about folders too, and a refused folder is left out with all that is in
    // it.
    filter: (file) => isNeeded(relative(root, file)),
  });
}
// The link is relative, so it still holds when the whole installation is moved.
symlinkSync(join('versions', values.version), join(installation, 'current'));
// `readlink -f` finds the installation even when the script is called through a link. The
// backslashes leave those variables to the shell instead of the template.
writeFileSync(
  join(installation, 'vorlen'),
  `#!/bin/sh
# Starts the version that is installed now. The entry for the login and the restart after an update call it too.
VORLEN_PACKAGED=$(readlink -f "$0")
current=$(readlink -f "\${VORLEN_PACKAGED%/*}/current")
NODE_COMPILE_CACHE=$current/dist/compile-cache
LOG_LEVEL=\${LOG_LEVEL:-error}
export VORLEN_PACKAGED NODE_COMPILE_CACHE LOG_LEVEL
exec "$current/node_modules/node/bin/node" "$current/src/app/main.ts" "$@"
`,
  { mode: 0o755 },
);

const archive = `vorlen-${values.version}-${process.platform}-${process.arch}.tar.gz`;
mkdirSync(feed);
// The paths in the archive begin at the version folder's content, without its name. It has to be
// complete before its checksum and size are taken.
await create({ file: join(feed, archive), cwd: application, gzip: { level: 4 }, portable: true }, ['.']);
const file = {
  url: archive,
  sha512: createHash('sha512')
    .update(readFileSync(join(feed, archive)))
    .digest('base64'),
  size: statSync(join(feed, archive)).size,
};
writeFileSync(
  join(feed, `latest-${process.platform}.yml`),
  stringify({ version: values.version, files: [file], releaseDate: new Date().toISOString() }),
);
console.log(`${installation} is the application to install; what is in ${feed} belongs at ${values.feed}`);

interface Installed {
  dev?: true;
  devOptional?: true;
  optional?: true;
  optionalDependencies?: Record<string, string>;
}

/**
 * Those that run with the application; the others went into the pages, or only build and test. What a package has for
 * each kind of machine it calls optional, and only that for this one is installed.
 */
function packages(): string[] {
  const record = JSON.parse(readFileSync(join(root, 'node_modules/.package-lock.json'), 'utf8'));
  const installed = new Map<string, Installed>(Object.entries(record.packages));
  const needed = [...installed].filter(
    ([, { dev, devOptional, optional }]) => !dev && !devOptional && !optional,
  );
  // Optional packages were dropped above; those that a needed package names come back here if npm
  // has installed them.
  const forThisMachine = needed
    .flatMap(([, { optionalDependencies = {} }]) => Object.keys(optionalDependencies))
    .map((name) => `node_modules/${name}`)
    .filter((path) => installed.has(path));
  return [...needed.map(([path]) => path), ...forThisMachine];
}

/** Leaves out the pages' sources, the tests, and what packages bring for programmers and for other machines. */
function isNeeded(path: string): boolean {
  if (path.startsWith('src/')) return !/\/ui$|\.test\.tsx?$|__pycache__$/.test(path);
  if (/^node_modules\/.*\.([cm]?ts|map|mdx)$/.test(path)) return false;
  // The folder `node_modules/node` itself doesn't match, for it has no slash at its end, and must
  // pass so that `bin` below it is reached.
  if (path.startsWith('node_modules/node/')) return /^node_modules\/node\/bin/.test(path);
  // On Linux with x64, `bin/napi-v3/darwin` and `bin/napi-v3/linux/arm64` are left out. For
  // `bin/napi-v3/linux` alone the architecture defaults to this machine's, so the copy goes on
  // into it. Paths without such a part are kept.
  const [, platform, arch = process.arch] = /\/bin\/napi-v\d+\/([^/]+)(?:\/([^/]+))?/.exec(path) ?? [];
  return !platform || (platform === process.platform && arch === process.arch);
}
