/*
 * Tells by events when a known meeting program begins or ends, and keeps those that are running.
 * The process list is read once at the start; after that, either macOS tells of programs by their
 * bundle or the list is read again each half minute. Both ways meet in one update that compares
 * with what is known already, so a program that keeps running is told of once. The abort signal
 * made at the start ends the watching and makes a look still under way drop its result.
 */
import { EventEmitter } from 'node:events';
import { debugLogger } from '../../base/debugLogger.ts';
import type { ShellMac } from '../../shell/contract.ts';
import { listProcesses } from './listProcesses.ts';

const POLL_INTERVAL_MS = 30_000;

const APP_NAMES = { zoom: 'Zoom', teams: 'Microsoft Teams', webex: 'Webex', facetime: 'FaceTime' };
type ProcessKey = keyof typeof APP_NAMES;

/** What their processes are called. On Windows it is one that runs only during a call. */
const PROCESSES: Partial<Record<NodeJS.Platform, [name: string, ProcessKey][]>> = {
  linux: [
    ['zoom', 'zoom'],
    ['teams', 'teams'],
  ],
  win32: [
    ['cpthost.exe', 'zoom'],
    ['ms-teams_modulehost.exe', 'teams'],
    ['webexmeetingsapp.exe', 'webex'],
  ],
  // Each stands somewhere in the path.
  darwin: [
    ['zoom.us', 'zoom'],
    ['microsoft teams', 'teams'],
    ['webex', 'webex'],
    ['facetime', 'facetime'],
  ],
};
/**
 * Compared exactly, capitals included. Both Teams bundles lead to one key.
 */
const MAC_BUNDLES: Record<string, ProcessKey> = {
  'us.zoom.xos': 'zoom',
  'com.microsoft.teams': 'teams',
  'com.microsoft.teams2': 'teams',
  'com.cisco.webexmeetingsapp': 'webex',
  'com.apple.FaceTime': 'facetime',
};

export interface MeetingProcess {
  processKey: string;
  appName: string;
  detectedAt: number;
}

interface World {
  platform: NodeJS.Platform;
  listProcesses(): Promise<string[]>;
  mac?: Pick<ShellMac, 'followPrograms'>;
}

/** Knows which of the usual programs for meetings are running. */
export class MeetingProcessDetector extends EventEmitter<{
  'meeting-process-detected': [MeetingProcess];
  'meeting-process-ended': [Omit<MeetingProcess, 'detectedAt'>];
}> {
  readonly #world: World;
  readonly #detected = new Map<string, MeetingProcess>();
  /**
   * Kept apart from what is detected, so that the end of a dismissed program is still noticed and
   * lifts the dismissal.
   */
  readonly #dismissed = new Set<string>();
  #watch: AbortController | undefined;

  constructor({ platform = process.platform, ...world }: Partial<World> = {}) {
    super();
    // What is passed in replaces the default listing; the platform is taken out first because that
    // listing needs it.
    this.#world = { platform, listProcesses: () => listProcesses(platform), ...world };
  }

  start(): void {
    if (this.#watch) return;
    this.#watch = new AbortController();
    const { signal } = this.#watch;
    // Followed before the first look, so a program that begins meanwhile isn't missed. Noticed
    // both ways, it is still told of once.
    const unfollow = this.#world.mac?.followPrograms?.((bundleId, isRunning) => {
      const processKey = MAC_BUNDLES[bundleId];
      if (processKey) this.#update(processKey, isRunning);
    });
    const polling = unfollow ? undefined : setInterval(() => this.#scan(signal), POLL_INTERVAL_MS);
    signal.addEventListener('abort', () => {
      unfollow?.();
      clearInterval(polling);
    });
    debugLogger.info('Process detector started', { isTold: Boolean(unfollow) }, 'meeting');
    // Finds what ran before the start, and spares polling the 30 seconds until its first tick.
    void this.#scan(signal);
  }

  stop(): void {
    this.#watch?.abort();
    this.#watch = undefined;
    // Forgotten without an end being told; after another start, programs still running are told of
    // anew.
    this.#detected.clear();
    this.#dismissed.clear();
    debugLogger.info('Stopped meeting process detector', undefined, 'meeting');
  }

  /** Says no more of this program until it has ended. */
  dismiss(processKey: string): void {
    this.#dismissed.add(processKey);
  }

  /** In the order in which they were noticed. */
  getDetectedProcesses(): MeetingProcess[] {
    return [...this.#detected.values()];
  }

  async #scan(signal: AbortSignal): Promise<void> {
    const { platform, mac } = this.#world;
    try {
      const names = await this.#world.listProcesses();
      // Stop may have come while the list was read, and a late result would fill the emptied map
      // again.
      if (signal.aborted) return;
      for (const [name, processKey] of PROCESSES[platform] ?? []) {
        const isRunning =
          platform === 'darwin' ? names.some((path) => path.includes(name)) : names.includes(name);
        // Where ends are told, the list may be older than one that began since.
        if (isRunning || !mac?.followPrograms) this.#update(processKey, isRunning);
      }
    } catch (error) {
      // What was known stays known: a failed listing isn't taken for the end of the programs.
      debugLogger.warn('Processes could not be listed', { error }, 'meeting');
    }
  }

  /**
   * Tells of changes alone: a program already detected, or the end of one that wasn't, leads to no
   * event.
   */
  #update(processKey: ProcessKey, isRunning: boolean): void {
    const appName = APP_NAMES[processKey];
    if (isRunning) {
      if (this.#detected.has(processKey) || this.#dismissed.has(processKey)) return;
      const found = { processKey, appName, detectedAt: Date.now() };
      this.#detected.set(processKey, found);
      debugLogger.info('Meeting process detected', { processKey, appName }, 'meeting');
      this.emit('meeting-process-detected', found);
    } else if (this.#detected.delete(processKey)) {
      this.#dismissed.delete(processKey);
      debugLogger.info('Meeting process ended', { processKey, appName }, 'meeting');
      this.emit('meeting-process-ended', { processKey, appName });
    }
  }
}
