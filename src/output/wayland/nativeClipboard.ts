import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { promisify } from 'node:util';
import { debugLogger } from '../../base/debugLogger.ts';
import type { ClipboardContent, Selection } from '../../shell/contract.ts';
import { getLinuxSessionInfo } from '../linuxSession.ts';

const LIMIT_MS = 3000;
/** How our helper ends then. */
const HIDDEN = 2;

/** All names of a text, the best one first. */
const TEXT = ['text/plain;charset=utf-8', 'UTF8_STRING', 'text/plain', 'STRING'];
const PICTURE = 'image/png';
/** Programs that keep a history of the clipboard leave out what has this format. Password managers set it, too. */
export const NOT_TO_BE_REMEMBERED = 'x-kde-passwordManagerHint';

/** The clipboard of a Wayland desktop's own windows; see `linux-wayland-clipboard.c`. */
export class NativeClipboard {
  readonly #helper: string;
  readonly #env: NodeJS.ProcessEnv;
  /** Only the program with the focus can use it. */
  isHidden: boolean;
  /** Offers what we have copied, until somebody copies something else. */
  #offer: ChildProcess | undefined;
  #timesRead = 0;
  #timesReadByHistory = 0;

  constructor(helper = '', env = process.env) {
    this.#helper = helper;
    this.#env = env;
    this.isHidden = !helper;
  }

  /** Undefined where it can't be read. */
  async readAll(selection?: Selection): Promise<ClipboardContent | undefined> {
    const types = await this.#ask('types', selection);
    if (!types) return undefined;
    const bytes = await this.#ask('read', selection, chooseTypes(`${types}`.split('\n')));
    return bytes && parseContent(bytes);
  }

  /** Fulfilled when it can be pasted, which outlives us. Answers whether it can. */
  async write(content: ClipboardContent, selection?: Selection): Promise<boolean> {
    if (this.isHidden) return false;
    const program = spawn(this.#helper, argumentsFor('offer', selection), {
      env: this.#env,
      detached: true,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    program.unref();
    if (selection !== 'primary') this.#offer = program;
    this.#timesRead = 0;
    this.#timesReadByHistory = 0;
    program.once('exit', (code) => {
      this.isHidden ||= code === HIDDEN;
      if (this.#offer === program) this.#offer = undefined;
    });
    program.stdin.on('error', () => {}).end(formatContent(content));
    const lines = createInterface(program.stdout);
    lines.on('line', (type) => {
      if (TEXT.includes(type)) this.#timesRead++;
      // KDE's history reads each text, until Plasma 5 twice, and then asks whether it is to be remembered.
      const mostByHistory = getLinuxSessionInfo(this.#env).isPlasma6 ? 1 : 2;
      if (type === NOT_TO_BE_REMEMBERED) this.#timesReadByHistory = Math.min(this.#timesRead, mostByHistory);
    });
    await Promise.race([once(lines, 'line'), once(program, 'exit')]);
    return !this.isHidden;
  }

  /** How often our text was read. Undefined when somebody else has copied something. */
  get timesRead(): number | undefined {
    return this.#offer && this.#timesRead;
  }

  get isReadByHistoryAlone(): boolean {
    return this.#offer !== undefined && this.#timesRead > 0 && this.#timesRead === this.#timesReadByHistory;
  }

  async #ask(command: string, selection?: Selection, types: string[] = []): Promise<Buffer | undefined> {
    if (this.isHidden) return undefined;
    const options = { encoding: 'buffer', env: this.#env, timeout: LIMIT_MS, maxBuffer: 1e9 } as const;
    try {
      const args = argumentsFor(command, selection, types);
      return (await promisify(execFile)(this.#helper, args, options)).stdout;
    } catch (error) {
      const { code, message } = error as { code?: unknown; message: string };
      this.isHidden = code === HIDDEN;
      debugLogger.debug('The native clipboard tells nothing', { message }, 'clipboard');
      return undefined;
    }
  }
}

const argumentsFor = (command: string, selection?: Selection, types: string[] = []): string[] => [
  command,
  ...(selection === 'primary' ? ['--primary'] : []),
  ...types,
];

/** One of a text's names and one picture: programs offer many, and every other program takes these. */
function chooseTypes(types: string[]): string[] {
  const text = TEXT.find((name) => types.includes(name));
  const others = types.filter((name) => /[/-]/.test(name) && !name.startsWith('text/plain'));
  const hasPicture = others.includes(PICTURE);
  const chosen = others.filter((name) => name === PICTURE || !(hasPicture && name.startsWith('image/')));
  return text ? [text, ...chosen] : chosen;
}

function formatContent({ text, formats = {} }: ClipboardContent): Buffer {
  const texts = text === undefined ? [] : TEXT.map((name): [string, Uint8Array] => [name, Buffer.from(text)]);
  const parts = [...texts, ...Object.entries(formats)];
  return Buffer.concat(parts.flatMap(([name, bytes]) => [Buffer.from(`${name} ${bytes.length}\n`), bytes]));
}

function parseContent(bytes: Buffer): ClipboardContent {
  const formats: Record<string, Uint8Array> = {};
  for (let at = 0; at < bytes.length; ) {
    const lineEnd = bytes.indexOf('\n', at);
    const [name = '', length] = `${bytes.subarray(at, lineEnd)}`.split(' ');
    at = lineEnd + 1 + Number(length);
    formats[name] = bytes.subarray(lineEnd + 1, at);
  }
  const textName = TEXT.find((name) => name in formats);
  if (!textName) return { formats };
  const { [textName]: text, ...others } = formats;
  return { text: `${text}`, formats: others };
}
