import { spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import { debugLogger } from '../../base/debugLogger.ts';
import { resolveBinaryPath, TIMEOUTS } from '../../base/processUtils.ts';
import { runTool } from '../../base/runTool.ts';
import { listProcesses } from './listProcesses.ts';

/** Whether programs use the microphone, as the system tells it. */
export interface Microphone {
  /**
   * Hears true when one more use has begun, and false when none is left. Fulfilled when nobody tells it any more,
   * which may be at once.
   */
  listen(hear: Hear, signal: AbortSignal): Promise<void>;
  /** Whether a program is behind what was heard. */
  confirm(): Promise<boolean>;
  /** For when nobody tells it. What can't be found out is no use. */
  isUsed(): Promise<boolean>;
}
type Hear = (isActive: boolean) => void;

interface World {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  findHelper(name: string): string | undefined;
}

export function findMicrophone({
  platform = process.platform,
  env = process.env,
  findHelper = resolveBinaryPath,
}: Partial<World> = {}): Microphone {
  const world = { platform, env, findHelper };
  if (platform === 'darwin') return macMicrophone(world);
  return platform === 'win32' ? windowsMicrophone(world) : linuxMicrophone(world);
}

function linuxMicrophone(world: World): Microphone {
  const env = { ...world.env, LC_ALL: 'C' }; // or the words are in the person's language
  const ask = (command: string, ...args: string[]) =>
    runTool(command, args, { limitMs: TIMEOUTS.QUICK_CHECK, env });
  /** Those of programs: the sound server also records for itself, and names no client then. */
  async function listRecordings(): Promise<string[]> {
    const rows = await ask('pactl', 'list', 'source-outputs', 'short');
    const recordings = [...rows.matchAll(/^(\d+)\t(\d+)\t\d+\t/gm)];
    if (recordings.length === 0) return [];
    // What the machine plays can be recorded, too, as volume controls do.
    const sources = await ask('pactl', 'list', 'sources', 'short');
    const monitors = Array.from(sources.matchAll(/^(\d+)\t\S+\.monitor\t/gm), ([, source]) => source);
    return recordings.filter(([, , source]) => !monitors.includes(source)).map(([, id = '']) => id);
  }

  const heard = new Set<string>();
  const read = readUses(/'new' on source-output #(\d+)/, /'remove' on source-output #(\d+)/, heard);
  // Without us it would stay until the next sound.
  const subscribe: Command = ['setpriv', '--pdeathsig', 'TERM', 'pactl', 'subscribe'];
  return {
    listen: (hear, signal) => listenTo(subscribe, read, hear, { env, signal }),
    async confirm() {
      const asked = [...heard];
      const programs = await listRecordings().catch(() => asked);
      for (const id of asked) if (!programs.includes(id)) heard.delete(id);
      return heard.size > 0;
    },
    isUsed: () =>
      listRecordings()
        .then((programs) => programs.length > 0)
        .catch(async () => (await ask('pw-cli', 'list-objects')).includes('Stream/Input/Audio'))
        .catch(() => false),
  };
}

function macMicrophone({ env, findHelper }: World): Microphone {
  const helper = findHelper('macos-mic-listener');
  const read = (line: string) => ({ MIC_ACTIVE: true, MIC_INACTIVE: false })[line];
  return {
    listen: (hear, signal) => listenTo([helper], read, hear, { env, signal }),
    confirm: async () => true,
    isUsed: () =>
      runTool('ioreg', ['-l', '-w', '0'], { limitMs: TIMEOUTS.QUICK_CHECK, env })
        .then((devices) => devices.includes('"IOAudioEngineState" = 1'))
        .catch(() => false),
  };
}

/** They run only while somebody is in a call. */
const PROGRAMS_IN_A_CALL = ['cpthost.exe', 'ms-teams_modulehost.exe', 'webexmeetingsapp.exe'];

function windowsMicrophone({ platform, env, findHelper }: World): Microphone {
  const helper = findHelper('windows-mic-listener.exe');
  const command: Command = [helper, '--exclude-pid', `${process.pid}`];
  const read = readUses(/^MIC_START\s+(\d+)$/, /^MIC_STOP\s+(\d+)$/);
  return {
    listen: (hear, signal) => listenTo(command, read, hear, { env, signal }),
    confirm: async () => true,
    isUsed: () =>
      listProcesses(platform, env)
        .then((names) => PROGRAMS_IN_A_CALL.some((name) => names.includes(name)))
        .catch(() => false),
  };
}

/** Without a program when it isn't there. */
type Command = [program: string | undefined, ...args: string[]];
type Read = (line: string) => boolean | undefined;

/** Reads lines that tell by its number which use has begun or ended. */
function readUses(begun: RegExp, ended: RegExp, uses = new Set<string>()): Read {
  return (line) => {
    const [, newId] = begun.exec(line) ?? [];
    if (newId) return uses.add(newId).size > 0;
    const [, oldId] = ended.exec(line) ?? [];
    if (oldId) uses.delete(oldId);
    return oldId && uses.size === 0 ? false : undefined;
  };
}

/** Fulfilled when the program has ended. */
async function listenTo(
  [program, ...args]: Command,
  read: Read,
  hear: Hear,
  { env, signal }: { env: NodeJS.ProcessEnv; signal: AbortSignal },
): Promise<void> {
  if (!program) return;
  // Windows' one ends with its standard input, so that stays open.
  const child = spawn(program, args, { env, signal, windowsHide: true });
  const log = (what: string, detail: unknown) => {
    if (!signal.aborted)
      debugLogger.warn(`The microphone's listener ${what}`, { program, detail }, 'meeting');
  };
  createInterface(child.stdout).on('line', (line) => {
    const isActive = read(line.trim());
    if (isActive !== undefined && !signal.aborted) hear(isActive);
  });
  child.stderr.on('data', (text) => log('says', `${text}`.trim()));
  child.on('error', (error) => log('failed', error));
  const code = await new Promise((resolve) => child.once('close', resolve));
  log('exited', code);
}
