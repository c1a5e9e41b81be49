/**
 * Gets everything ready that a fresh clone lacks, and costs next to nothing when all is there. It runs on the
 * machine's own Node before any package is installed, hence plain JavaScript.
 */
import { spawn, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import {
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { basename, delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

/** Debian packages that the application needs. */
const applicationPackages = `
  at-spi2-core
  ffmpeg
  fonts-dejavu-core
  gcc
  gir1.2-dbusmenu-gtk3-0.4
  gir1.2-gtk-3.0
  gir1.2-secret-1
  gir1.2-webkit2-4.1
  gstreamer1.0-plugins-good
  gstreamer1.0-pulseaudio
  libatspi2.0-dev
  libc6-dev
  libglib2.0-dev
  libpulse-dev
  libwayland-dev
  libx11-dev
  libxi-dev
  libxtst-dev
  pkg-config
  procps
  pulseaudio-utils
  python3-gi
  python3-gi-cairo
  python3-xlib
  wtype
  xclip
  xdotool
`;

/** Those of the virtual desktop and of what runs on it. Any of several will do; the first is installed. */
const desktopPackages = `
  dbus
  pulseaudio | pipewire-pulse
  x11-utils
  xfce4-panel
  xfwm4
  xvfb
`;

/** Those of tests alone: of other desktops, a browser, a player of music, and the compiler for Windows. */
const testPackages = `
  chromium
  gcc-mingw-w64-x86-64-win32
  gnome-keyring
  gnome-settings-daemon
  gnome-shell
  kwin-wayland
  libglib2.0-bin
  libkf5globalaccel-bin
  mpv
  mpv-mpris
  openssl
  plasma-desktop
  plasma-workspace
  playerctl
  python3-dbusmock
  sway
  xdg-desktop-portal-gnome
  xdg-desktop-portal-kde
  xterm
  xwayland
`;

/** Those that build the programs of llama.cpp. */
const llamaPackages = `
  cmake
  g++
  git
  ninja-build
`;

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const inProject = (path) => join(root, path);

/** Gets only the npm packages ready, for those who run nothing of ours. */
export function setUpPackages() {
  refuseOldNode();
  const turn = waitForTurn(root);
  installPackages();
  closeSync(turn);
}

/** Afterwards, as after `setUpPackages`, `node` and all other commands are the project's own. */
export async function setUp({ virtualDesktop, tests = false, llama = tests }) {
  refuseOldNode();
  const turn = waitForTurn(root);
  const packages = [
    applicationPackages,
    virtualDesktop && desktopPackages,
    tests && testPackages,
    llama && llamaPackages,
  ];
  const systemIsReady = installSystemPackages(packages.filter(Boolean).join(''));
  installPackages();
  await systemIsReady;
  // The one script that has to run: it gets the project's Node, which doesn't start without one of Debian's packages.
  if (!existsSync(inProject('node_modules/.bin/node'))) npm('rebuild', 'node');
  fill('resources/bin', 'Building the C programs', ['native'], buildPrograms);
  // Nothing here runs them, but they must stay whole.
  if (tests) fill('dist/windows', 'Building those for Windows', ['native'], buildWindowsPrograms);
  fill(
    'dist/pages',
    'Building the pages',
    ['src', 'resources/locales', 'vite.config.ts', 'package-lock.json'],
    (pages) => run('vite', ['build', '--logLevel', 'warn', '--outDir', pages]),
  );
  if (llama) buildLlama();
  closeSync(turn);
}

/** For one that is too old npm leaves out programs that the project is built with, and says nothing. */
function refuseOldNode() {
  const [major, minor] = process.versions.node.split('.').map(Number);
  if (major > 20 || (major === 20 && minor >= 19)) return;
  console.error(`Vorlen needs Node 20.19 or later to begin with, and this is ${process.version}.`);
  process.exit(1);
}

/** Of several set-ups at once the first does the work, and the others find it done. */
function waitForTurn(folder) {
  const turn = openSync(folder, 'r');
  // The lock belongs to the open folder, so this process keeps it until it closes that, or ends.
  const lock = (...options) =>
    spawnSync('flock', [...options, '3'], { stdio: ['ignore', 'ignore', 'inherit', turn] }).status === 0;
  if (!lock('--nonblock')) {
    console.log('Waiting for another set-up …');
    lock();
  }
  return turn;
}

/**
 * Puts the project's Node in this process's place, with all that belongs to it. The machine's own Node, which runs the
 * very first start, may be too old for that; then this returns.
 */
export function becomeNode(args) {
  process.chdir(root);
  // Without it Node would compile TypeScript at every start, and keep the compiler.
  const env = { ...process.env, NODE_COMPILE_CACHE: inProject('dist/compile-cache') };
  process.execve?.(inProject('node_modules/.bin/node'), ['node', ...args], env);
}

/** Runs a command of the project beside this process; fulfilled with its exit code. */
export function start(command, args) {
  const child = spawn(command, args, { cwd: root, stdio: 'inherit' });
  let interrupted = false;
  // Ctrl+C reaches the child by itself. Whatever asks to end, this process waits until the child has.
  process.on('SIGINT', () => {
    interrupted = true;
  });
  for (const signal of ['SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal));
  return new Promise((resolve, reject) => {
    child.once('error', reject);
    child.once('close', (code) => {
      if (interrupted && code !== 0) process.exit(130);
      resolve(code ?? 1);
    });
  });
}

/**
 * Fills a folder of the project unless it was filled from the same sources before; it remembers them itself. The new
 * content is made aside: an application that runs meanwhile never misses a file.
 */
function fill(folder, title, sources, make) {
  const hash = createHash('sha256');
  for (const file of sources.flatMap(filesIn)) hash.update(`${file}\0`).update(readFileSync(inProject(file)));
  const sourcesNow = hash.digest('hex');
  const memory = join(inProject(folder), '.made-from');
  if (existsSync(memory) && readFileSync(memory, 'utf8') === sourcesNow) return;
  console.log(`${title} …`);
  const [made, former] = ['dist/made', 'dist/former'].map(inProject);
  for (const left of [made, former]) rmSync(left, { recursive: true, force: true });
  mkdirSync(made, { recursive: true });
  make(made);
  writeFileSync(join(made, '.made-from'), sourcesNow);
  if (existsSync(inProject(folder))) renameSync(inProject(folder), former);
  renameSync(made, inProject(folder));
  rmSync(former, { recursive: true, force: true });
}

/** All files at or below a path, in a fixed order, without tests. */
function filesIn(path) {
  if (!statSync(inProject(path)).isDirectory()) return /\.test\.tsx?$|\.pyc$/.test(path) ? [] : [path];
  return readdirSync(inProject(path))
    .sort()
    .flatMap((name) => filesIn(join(path, name)));
}

/** None of it needs a Debian package, so both can be installed side by side. */
function installPackages() {
  if (!packagesAreInstalled()) {
    console.log('Installing packages …');
    npm('ci', '--ignore-scripts');
  }
  process.env.PATH = inProject('node_modules/.bin') + delimiter + process.env.PATH;
}

function npm(...args) {
  run('npm', [...args, '--loglevel=error'], machineEnvironment());
}

/**
 * For npm, which needs the machine's own Node: the project's would be deleted under its feet, and knows neither npm's
 * settings on this machine nor whom that trusts.
 */
function machineEnvironment() {
  const folders = process.env.PATH.split(delimiter).filter((folder) => !folder.endsWith('node_modules/.bin'));
  return { ...process.env, PATH: folders.join(delimiter) };
}

/** npm writes down what it has installed. Packages for other systems are missing there, and optional. */
function packagesAreInstalled() {
  const record = 'node_modules/.package-lock.json';
  if (!existsSync(inProject(record))) return false;
  const [wanted, installed] = ['package-lock.json', record].map(
    (file) => JSON.parse(readFileSync(inProject(file), 'utf8')).packages,
  );
  delete wanted[''];
  return Object.entries(wanted).every(([path, { version, optional }]) =>
    installed[path] ? installed[path].version === version : optional,
  );
}

/** A program names them in its first line. */
function librariesOf(source) {
  const [, names] = /^\/\/ libraries: (.+)$/m.exec(readFileSync(inProject(source), 'utf8')) ?? [];
  return names?.split(' ') ?? [];
}

function buildPrograms(folder) {
  for (const source of filesIn('native').filter((file) => /linux-.*\.c$/.test(file))) {
    const libraries = librariesOf(source);
    const flags = libraries.length
      ? output('pkg-config', ['--cflags', '--libs', ...libraries]).split(/\s+/)
      : [];
    run('gcc', ['-O2', '-Wall', '-Wextra', '-o', join(folder, basename(source, '.c')), source, ...flags]);
  }
  // Whoever ran `npm run llama` keeps its programs.
  const former = inProject('resources/bin');
  const kept = existsSync(former) ? readdirSync(former).filter((name) => name.startsWith('llama-')) : [];
  for (const name of kept) cpSync(join(former, name), join(folder, name));
}

/** Puts llama.cpp's programs into `dist/llama`. Their build takes minutes: one serves every clone on this machine. */
function buildLlama() {
  const recipe = inProject('scripts/build-llama.sh');
  const version = createHash('sha256').update(readFileSync(recipe)).digest('hex').slice(0, 12);
  const cache = join(process.env.XDG_CACHE_HOME || join(homedir(), '.cache'), 'vorlen-build');
  const programs = join(cache, `llama-${version}`);
  mkdirSync(cache, { recursive: true });
  const turn = waitForTurn(cache);
  if (!existsSync(programs)) {
    console.log('Building llama.cpp, once on this machine (2 to 3 minutes) …');
    const unfinished = join(cache, 'unfinished');
    rmSync(unfinished, { recursive: true, force: true });
    mkdirSync(unfinished);
    run('sh', [recipe, unfinished], machineEnvironment());
    renameSync(unfinished, programs);
  }
  closeSync(turn);
  rmSync(inProject('dist/llama'), { force: true });
  symlinkSync(programs, inProject('dist/llama'));
}

function buildWindowsPrograms(folder) {
  for (const source of filesIn('native').filter((file) => /windows-.*\.c$/.test(file))) {
    const program = join(folder, `${basename(source, '.c')}.exe`);
    const flags = librariesOf(source).map((name) => `-l${name}`);
    run('x86_64-w64-mingw32-gcc', ['-O2', '-Wall', '-Wextra', '-Werror', '-o', program, source, ...flags]);
  }
}

/** Never in place of another package. */
async function installSystemPackages(list) {
  const lines = list.trim().split(/\s*\n\s*/);
  const wanted = lines.map((line) => line.split(' | '));
  const format = `\${Package} \${db:Status-Status}\n`;
  const query = spawnSync('dpkg-query', ['-W', '-f', format, ...wanted.flat()]);
  if (query.error) return; // Not Debian: whoever runs something else installs these by hand.
  const states = new Map(
    query.stdout
      .toString()
      .split('\n')
      .map((line) => line.split(' ')),
  );
  // Programs work while the triggers of their package have yet to run.
  const isInstalled = (name) => /^(installed|triggers-.*)$/.test(states.get(name));
  const missing = wanted.filter((names) => !names.some(isInstalled)).map(([first]) => first);
  if (missing.length === 0) return;

  const isRoot = process.getuid() === 0;
  // Another installation may be under way: that of another clone, or the system's own upgrade.
  const patient = ['-o', 'DPkg::Lock::Timeout=600'];
  const options = ['-y', '--no-remove', '--no-install-recommends'];
  const install = ['apt-get', ...patient, 'install', ...options, ...missing];
  if (!isRoot && spawnSync('sudo', ['-n', 'true']).status !== 0) {
    console.error(`System packages are missing. This installs them:\n\n  sudo ${install.join(' ')}\n`);
    process.exit(1);
  }
  console.log(`Installing system packages (${missing.join(', ')}) …`);
  const asRoot = ['env', 'DEBIAN_FRONTEND=noninteractive', 'LC_ALL=C'];
  if (!isRoot) asRoot.unshift('sudo', '-n');
  const [command, ...args] = asRoot;
  // If one of the machine's sources can't be reached, the others may do. Updates don't wait for each other.
  const update = () => spawnSync(command, [...args, 'apt-get', 'update']).stderr.toString();
  while (update().includes('Could not get lock')) spawnSync('sleep', ['1']);
  const installer = spawn(command, [...args, ...install], { stdio: ['ignore', 'ignore', 'inherit'] });
  const [status] = await once(installer, 'close');
  if (status === 0) return;
  const attempt = spawnSync('apt-get', [...install.slice(1), '--remove', '--simulate']).stdout.toString();
  const inTheWay = attempt.match(/(?<=^Remv )\S+/gm);
  if (inTheWay) console.error(`Vorlen removes no package, and these are in the way: ${inTheWay.join(', ')}`);
  stop(command, [...args, ...install]);
}

function run(command, args, env = process.env) {
  const { status, error } = spawnSync(command, args, {
    cwd: root,
    env,
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  if (status !== 0) stop(command, args, error);
}

function output(command, args) {
  const { status, error, stdout } = spawnSync(command, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  if (status !== 0) stop(command, args, error);
  return stdout.toString().trim();
}

function stop(command, args, error) {
  console.error(`This failed${error ? ` (${error.message})` : ''}: ${command} ${args.join(' ')}`);
  process.exit(1);
}

if (realpathSync(process.argv[1]) === fileURLToPath(import.meta.url)) {
  await setUp({ virtualDesktop: true, tests: true });
}
