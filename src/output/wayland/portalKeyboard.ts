import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { debugLogger } from '../../base/debugLogger.ts';
import { readText, replaceFile } from '../../base/files.ts';
import { getLinuxSessionInfo } from '../linuxSession.ts';
import { PortalSession } from './portalSession.ts';

/** No person answers sooner. */
const SHORTEST_ANSWER_MS = 500;
/** Without a question even a busy desktop answers sooner. */
const QUESTION_MS = 1000;

/**
 * The keyboard that GNOME and KDE lend through their portal. Without rights on the kernel's devices nothing else presses
 * keys in native windows. They may ask their person first; whoever refuses is asked again after a restart of ours.
 */
export class PortalKeyboard {
  readonly #env: NodeJS.ProcessEnv;
  readonly #onQuestion: () => void;
  /** What it holds spares the question, to whoever has it. */
  readonly #tokenFile: string;
  #session: PortalSession | undefined;
  /** While the desktop has yet to answer. */
  #unanswered: PortalSession | undefined;
  #isRefused = false;

  /** `onQuestion` is called when a person is being asked, in words that may not say by whom. */
  constructor(env: NodeJS.ProcessEnv, onQuestion = () => {}) {
    this.#env = env;
    this.#onQuestion = onQuestion;
    const cache = env.XDG_CACHE_HOME || join(env.HOME || homedir(), '.cache');
    this.#tokenFile = join(cache, 'halvora', 'portal-paste-token');
  }

  get isRefused(): boolean {
    return this.#isRefused;
  }

  /** So that the first paste needn't. Answers whether it is allowed. */
  async ask(): Promise<boolean> {
    const session = await this.#open();
    if (session) await this.#giveBackWhereFree(session);
    return session !== undefined;
  }

  /** Undefined when the desktop lends none. Several who wait get the same answer. */
  async #open(): Promise<PortalSession | undefined> {
    if (this.#isRefused) return undefined;
    this.#session ??= this.#borrow();
    const session = this.#session;
    const { kind, token } = await session.answer;
    if (token) this.#keep(token);
    if (kind === 'allowed') return session;
    this.#isRefused ||= kind === 'refused';
    this.#drop(session);
  }

  /**
   * Presses keys, given by the kernel's codes, and lets go of them; but not when a person had to be asked, who has now
   * `allowed` it: meanwhile another window may have got the focus, so the caller looks again.
   */
  async press(codes: number[]): Promise<'portal' | 'allowed' | undefined> {
    const isNew = !this.#session;
    const askedAt = performance.now();
    const session = await this.#open();
    if (!session) return undefined;
    if (performance.now() - askedAt > SHORTEST_ANSWER_MS) return 'allowed';
    if (!(await session.press(codes))) {
      this.#drop(session);
      return isNew ? undefined : this.press(codes); // the person, a locked screen or a new portal had ended it
    }
    await this.#giveBackWhereFree(session);
    return 'portal';
  }

  /** Before we end: takes the question from the screen, and asks no other. */
  stopAsking(): void {
    this.#isRefused = true;
    if (this.#unanswered) this.#drop(this.#unanswered);
  }

  /** GNOME shows a sign for as long as it is lent, and can lend it again without a question; KDE then shows a notice. */
  async #giveBackWhereFree(session: PortalSession): Promise<void> {
    const { token } = await session.answer;
    if (token && !getLinuxSessionInfo(this.#env).isKde) this.#drop(session);
  }

  #borrow(): PortalSession {
    const session = new PortalSession(this.#env, readText(this.#tokenFile)?.trim());
    this.#unanswered = session;
    const question = setTimeout(this.#onQuestion, QUESTION_MS);
    void session.answer.then(() => {
      clearTimeout(question);
      this.#unanswered = undefined;
    });
    return session;
  }

  #drop(session: PortalSession): void {
    session.end();
    if (this.#session === session) this.#session = undefined;
  }

  #keep(token: string): void {
    try {
      mkdirSync(dirname(this.#tokenFile), { recursive: true, mode: 0o700 });
      replaceFile(this.#tokenFile, token, 0o600);
    } catch (error) {
      debugLogger.warn('The permission to paste could not be kept', { error }, 'clipboard');
    }
  }
}
