/*
 * Hears Linux sound through the `linux-system-audio-helper` program, which is run with one of
 * three commands. `probe` tells what the desktop can do, `grant` obtains a lasting permission, and
 * `start` runs as a capture until it is stopped. The probe's answer is kept and decides whether
 * the other two are tried. A restore token from `grant` or `start` is stored and handed to the
 * next `start`, until a refusal makes it worthless.
 */
import { debugLogger } from '../../base/debugLogger.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import { runTool } from '../../base/runTool.ts';
import type { ShellApp } from '../../shell/contract.ts';
import { openRestoreToken } from './restoreToken.ts';
import type { CaptureStatus } from './runCapture.ts';
import { SystemAudioCapture, type SystemAudioListener } from './systemAudioCapture.ts';

/** Somebody may be asked meanwhile. */
const REQUEST_TIMEOUT_MS = 90_000;
/**
 * Counts from the launch of the helper. The probe that may come before has its own limit.
 */
const START_TIMEOUT_MS = 15_000;
/** After these the kept token is worth nothing. */
const REFUSALS = ['restore_failed', 'permission_denied', 'portal_denied'];

/** What this desktop allows. */
export interface Capability {
  available: boolean;
  portalVersion: number | null;
  supportsSystemAudio: boolean;
  /** Our program can listen by itself. */
  supportsNativeCapture: boolean;
  /** Whoever allows it isn't asked again. */
  supportsPersistentPortalGrant: boolean;
  /** Both. */
  supportsPersistentGrant: boolean;
  error: string | null;
}

interface Grant {
  granted: boolean;
  status: 'granted' | 'unknown';
  restoreTokenAvailable: boolean;
  portalVersion: number | null;
  error: string | null;
}

/**
 * Nothing in the helper's JSON is taken for granted, so values are checked or converted before
 * use.
 */
type Answer = Record<string, unknown>;

/** Hears what a Linux desktop plays. */
export class LinuxPortalAudioManager {
  readonly #findHelper: typeof resolveBinaryPath;
  readonly #platform: NodeJS.Platform;
  readonly #env: NodeJS.ProcessEnv;
  readonly #token: ReturnType<typeof openRestoreToken>;
  readonly #capture: SystemAudioCapture;
  /** Asked for once in each run of the application. */
  #capability: Promise<Capability> | undefined;

  constructor(
    app: Pick<ShellApp, 'getFolder'>,
    { platform = process.platform, env = process.env, findHelper = resolveBinaryPath } = {},
  ) {
    this.#platform = platform;
    this.#env = env;
    this.#findHelper = findHelper;
    this.#token = openRestoreToken(app.getFolder('userData'));
    this.#capture = new SystemAudioCapture({
      name: 'Linux portal audio helper',
      startLimitMs: START_TIMEOUT_MS,
      lateMessage: 'Timed out starting Linux portal system audio capture.',
      env,
      prepare: () => this.#prepareCommand(),
      onStatus: (status) => this.#learn(status),
    });
  }

  /**
   * Callers at the same time share one probe. As `#probe` turns failures into a description, a
   * failed one is remembered too, until somebody passes `force`.
   */
  getCapability({ force = false } = {}): Promise<Capability> {
    if (force) this.#capability = undefined;
    this.#capability ??= this.#probe();
    return this.#capability;
  }

  hasStoredRestoreToken(): boolean {
    // Read from the file each time, so a token that was just kept or forgotten counts at once.
    return this.#token.read() !== undefined;
  }

  /** Obtains a permission that lasts; fails when the desktop gives no answer. */
  async requestAccess(): Promise<Grant> {
    const { portalVersion, supportsPersistentGrant, error } = await this.getCapability();
    // Without lasting support the helper isn't run and nobody is asked.
    if (!supportsPersistentGrant) {
      return { granted: false, status: 'unknown', restoreTokenAvailable: false, portalVersion, error };
    }
    const answer = await this.#ask('grant');
    const restoreTokenAvailable = this.#token.keep(answer.restoreToken, portalVersion);
    // Permission without a token wouldn't last, so it doesn't count: `{"granted":true}` alone
    // gives `granted: false` and the status `unknown`.
    const granted = Boolean(answer.granted) && restoreTokenAvailable;
    const status = granted ? 'granted' : 'unknown';
    return { granted, status, restoreTokenAvailable, portalVersion, error: textOrNull(answer.error) };
  }

  start(listener: SystemAudioListener): Promise<void> {
    return this.#capture.start(listener);
  }

  stop(): Promise<void> {
    return this.#capture.stop();
  }

  async #probe(): Promise<Capability> {
    if (this.#platform !== 'linux') return describe({ error: 'Not running on Linux.' });
    try {
      // The `await` keeps a missing helper, a timeout or unreadable JSON inside this `try`.
      return describe(await this.#ask('probe'));
    } catch (error) {
      debugLogger.warn('Capability probe failed', { error }, 'meeting');
      return describe({ error: (error as Error).message });
    }
  }

  async #prepareCommand(): Promise<string[]> {
    const { available, supportsSystemAudio, error } = await this.getCapability();
    // Lasting permission isn't required here: a desktop that asks each time can still be captured.
    if (!available || !supportsSystemAudio) {
      throw new Error(error ?? 'Linux portal system audio helper is unavailable.');
    }
    const token = this.#token.read();
    // With the stored token `abc` the arguments are `start --restore-token abc`; without one, just
    // `start`.
    return [this.#helper(), 'start', ...(token ? ['--restore-token', token] : [])];
  }

  async #learn({ type, code = '', restoreToken }: CaptureStatus): Promise<void> {
    // Looks at the code alone, so a mere warning such as `restore_failed` drops the token too,
    // though the capture may go on and bring a new one.
    if (REFUSALS.includes(code)) this.#token.forget();
    // A `start` without a token leaves the stored one as it is. The capability was already fetched
    // for the command, so no new probe runs.
    if (type === 'start') this.#token.keep(restoreToken, (await this.getCapability()).portalVersion);
  }

  async #ask(command: 'probe' | 'grant'): Promise<Answer> {
    const what = `Linux portal helper (${command})`;
    const printed = await runTool(this.#helper(), [command], {
      limitMs: REQUEST_TIMEOUT_MS,
      what,
      env: this.#env,
    });
    // A helper that prints nothing counts as one that answered `{}`, which `describe` reads as
    // able to do nothing.
    return JSON.parse(printed.trim() || '{}');
  }

  #helper(): string {
    const program = this.#findHelper('linux-system-audio-helper');
    if (!program) throw new Error('Linux portal system audio helper binary not found.');
    return program;
  }
}

const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null);

/** What isn't said isn't so. */
function describe(answer: Answer): Capability {
  const { ok, supportsPersistMode, supportsRestoreToken, supportsSystemAudio, supportsNativeCapture } =
    answer;
  // All four must hold. If only `supportsNativeCapture` is missing, the portal grant can last but
  // `supportsPersistentGrant` is false. A `portalVersion` of 5 is kept, while the text "5" becomes
  // null.
  const isLasting = ok && supportsPersistMode && supportsRestoreToken && supportsSystemAudio;
  return {
    available: Boolean(ok),
    portalVersion: Number.isFinite(answer.portalVersion) ? (answer.portalVersion as number) : null,
    supportsSystemAudio: Boolean(supportsSystemAudio),
    supportsNativeCapture: Boolean(supportsNativeCapture),
    supportsPersistentPortalGrant: Boolean(isLasting),
    supportsPersistentGrant: Boolean(isLasting && supportsNativeCapture),
    error: textOrNull(answer.error),
  };
}
