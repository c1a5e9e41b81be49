/*
 * Captures Mac audio through the `macos-audio-tap` helper and works out the permission from what
 * that helper reports. `#permission` is read from a file at construction. Afterwards `#learn`
 * updates it from the status lines of both real captures and trial runs, and writes it back.
 * `requestAccess` makes a trial run, and a `start` that comes meanwhile waits for it before it
 * builds its own command. Checking access only reads what is known and never runs the helper.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { compareVersions } from '../../base/compareVersions.ts';
import { debugLogger } from '../../base/debugLogger.ts';
import { readText } from '../../base/files.ts';
import { resolveBinaryPath } from '../../base/processUtils.ts';
import type { Shell } from '../../shell/contract.ts';
import { type CaptureStatus, runCapture } from './runCapture.ts';
import { SystemAudioCapture, type SystemAudioListener } from './systemAudioCapture.ts';

const OLDEST_MACOS = '14.2';
const NAME = 'macOS audio tap';
const LATE_MESSAGE = `Timed out starting ${NAME}. Check System Audio permissions.`;
/**
 * Matches the 24 kHz that `SystemAudioListener` promises. At this rate 100 ms are 2,400 samples,
 * or 4,800 bytes of 16-bit mono.
 */
const SAMPLE_RATE = 24_000;
const CHUNK_MS = 100;
const START_TIMEOUT_MS = 3000;
/** The system asks the person meanwhile. */
const REQUEST_TIMEOUT_MS = 60_000;

/** How a program's file names the processor that it is for. */
const CPU_TYPES: Partial<Record<NodeJS.Architecture, number>> = { arm64: 0x0100000c, x64: 0x01000007 };
/**
 * Read as little-endian, so the file itself begins with the bytes cf fa ed fe.
 */
const THIN_64_BIT_PROGRAM = 0xfeedfacf;

type Permission = 'granted' | 'denied' | 'unknown';

interface TapAccess {
  granted: boolean;
  status: Permission | 'unsupported';
  error?: string;
}

/** Hears what a Mac plays. The system tells only a program that tries whether it may, so the answer is remembered. */
export class AudioTapManager {
  readonly #mac: Shell['mac'];
  readonly #permissionFile: string;
  readonly #findHelper: typeof resolveBinaryPath;
  readonly #arch: NodeJS.Architecture;
  readonly #capture: SystemAudioCapture;
  #permission: Permission;
  /**
   * Set only while a trial runs, so that callers at the same time share one helper and one
   * question.
   */
  #probe: Promise<TapAccess> | undefined;

  constructor(
    { app, mac }: Pick<Shell, 'app' | 'mac'>,
    { findHelper = resolveBinaryPath, arch = process.arch } = {},
  ) {
    this.#mac = mac;
    this.#permissionFile = join(app.getFolder('userData'), '.system-audio-permission');
    this.#findHelper = findHelper;
    this.#arch = arch;
    this.#permission = readPermission(this.#permissionFile);
    this.#capture = new SystemAudioCapture({
      name: NAME,
      startLimitMs: START_TIMEOUT_MS,
      lateMessage: LATE_MESSAGE,
      prepare: async () => {
        if (!this.isSupported()) {
          throw new Error(`macOS ${OLDEST_MACOS} or later is required for native system audio capture.`);
        }
        // A refused trial doesn't reject, so the capture is still attempted after it.
        await this.#probe;
        return this.#prepareCommand();
      },
      onStatus: (status) => this.#learn(status),
    });
  }

  isSupported(): boolean {
    return this.#mac !== undefined && compareVersions(this.#mac.systemVersion, OLDEST_MACOS) >= 0;
  }

  getPermissionStatus(): Permission {
    // A running capture proves the permission, whatever word was remembered.
    return this.#capture.isCapturing ? 'granted' : this.#permission;
  }

  checkAccess(): TapAccess {
    if (!this.isSupported()) return { granted: false, status: 'unsupported' };
    const status = this.getPermissionStatus();
    return { granted: status === 'granted', status };
  }

  /** Has the system ask the person, unless it has before. */
  async requestAccess(): Promise<TapAccess> {
    if (!this.isSupported() || this.#capture.isCapturing) return this.checkAccess();
    // Cleared at the end, so a later request tries again instead of repeating an old answer.
    this.#probe ??= this.#tryToCapture().finally(() => {
      this.#probe = undefined;
    });
    return this.#probe;
  }

  start(listener: SystemAudioListener): Promise<void> {
    return this.#capture.start(listener);
  }

  stop(): Promise<void> {
    return this.#capture.stop();
  }

  /**
   * Starts the helper for real and drops its samples, because only its `start` status shows that
   * it may listen. Failures become a result with `error`, also when the helper is missing or
   * doesn't fit the processor.
   */
  async #tryToCapture(): Promise<TapAccess> {
    try {
      const run = runCapture(this.#prepareCommand(), {
        name: NAME,
        startLimitMs: REQUEST_TIMEOUT_MS,
        lateMessage: LATE_MESSAGE,
        onChunk() {},
        onError() {},
        onStatus: (status) => this.#learn(status),
      });
      await run.started;
      // The answer doesn't wait until the helper is gone.
      void run.stop();
      return { granted: true, status: 'granted' };
    } catch (error) {
      // `#learn` has already seen a `permission_denied` status by now, since `runCapture` passes a
      // status on before it rejects. A timeout after a remembered `granted` gives `unknown` here.
      const status = this.#permission === 'denied' ? 'denied' : 'unknown';
      return { granted: false, status, error: (error as Error).message };
    }
  }

  /**
   * Other statuses, such as warnings, leave the remembered answer alone. If the file can't be
   * written, the new value still holds in memory.
   */
  #learn({ type, code }: CaptureStatus): void {
    if (type === 'start') this.#permission = 'granted';
    else if (code === 'permission_denied') this.#permission = 'denied';
    else return;
    try {
      writeFileSync(this.#permissionFile, this.#permission);
    } catch (error) {
      debugLogger.warn('The permission is known only until the end', { error }, 'meeting');
    }
  }

  #prepareCommand(): string[] {
    const program = this.#findHelper('macos-audio-tap');
    if (!program) throw new Error('macOS audio tap binary not found. It belongs into resources/bin.');
    checkProgram(program, this.#arch);
    return [program, '--sample-rate', `${SAMPLE_RATE}`, '--chunk-ms', `${CHUNK_MS}`];
  }
}

function readPermission(file: string): Permission {
  // A missing file, or any other word in it, counts as `unknown`.
  const word = readText(file)?.trim();
  return word === 'granted' || word === 'denied' ? word : 'unknown';
}

/** Fails when the file is no program for this processor; macOS would only say that it can't be run. */
function checkProgram(path: string, arch: NodeJS.Architecture): void {
  // The first four bytes tell the format, the next four the processor. A shorter file fails the
  // length check before anything is read beyond its end.
  const header = readFileSync(path).subarray(0, 8);
  if (header.length < 8 || header.readUInt32LE(0) !== THIN_64_BIT_PROGRAM) {
    throw new Error('macOS audio tap binary is not a valid 64-bit Mach-O file.');
  }
  // A processor without an entry in `CPU_TYPES` isn't compared at all.
  if (CPU_TYPES[arch] !== undefined && header.readInt32LE(4) !== CPU_TYPES[arch]) {
    const mismatch = `binary does not match ${arch}. Install Vorlen for this processor.`;
    throw new Error(`macOS audio tap binary architecture mismatch: ${mismatch}`);
  }
}
