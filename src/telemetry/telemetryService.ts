/*
 * Turns a named event into an entry of a queue kept in a file and sends the entries in batches,
 * passing the event to a second statistics server too if one is configured. The first `capture`
 * opens everything: it reads the configuration, loads the installation's identity and starts the
 * timer, and later calls share that opening. It yields either a `Counting` or a reason, with which
 * later captures of listed events are then refused.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { debugLogger } from '../base/debugLogger.ts';
import type { Shell } from '../shell/contract.ts';
import { ALLOWED_EVENTS } from './allowedEvents.ts';
import type { CaptureOptions, EventProperties, TelemetryAnswer } from './common/telemetryChannels.ts';
import { EventQueue } from './eventQueue.ts';
import { Installation } from './installation.ts';
import { platformProperties } from './platformProperties.ts';
import { postEvents } from './postEvents.ts';
import { type CleanProperties, describeError, sanitizeProperties } from './sanitize.ts';
import { TallyraAnalytics } from './tallyraAnalytics.ts';
import { readTelemetryConfig, type TelemetryConfig } from './telemetryConfig.ts';

const FLUSH_INTERVAL_MS = 30_000;
const BATCH_SIZE = 20;
const MAX_AGE_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * `queued_at` is this machine's clock at queueing and decides when an entry is too old;
 * `payload.timestamp` may come from the caller and plays no part in that.
 */
interface Entry {
  queued_at: number;
  payload: { event: string; distinct_id: string; timestamp: string; properties: CleanProperties };
}

/** While the events have somewhere to go. */
interface Counting {
  installation: Installation;
  common: EventProperties;
  queue: EventQueue<Entry>;
  tallyra: TallyraAnalytics | undefined;
}

const refused = (reason: string) => ({ queued: false, reason }) as const;

/** Counts how the application is used, where its makers have configured that. Without them it does nothing at all. */
export class TelemetryService {
  readonly #shell: Pick<Shell, 'app' | 'secrets'>;
  readonly #env: NodeJS.ProcessEnv;
  /**
   * The promise is stored, not its result, so captures that arrive during the opening wait for the
   * same one. A reason stays for the whole life of the service: nothing opens it a second time.
   */
  #opened: Promise<Counting | string> | undefined;
  /** Kept beside it, so that whoever quits doesn't wait for a keyring that hangs. */
  #counting: Counting | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(shell: Pick<Shell, 'app' | 'secrets'>, env = process.env) {
    this.#shell = shell;
    this.#env = env;
  }

  /** Never fails: nobody's dictation depends on this. */
  async capture(
    name: string,
    properties: EventProperties = {},
    { onceKey, timestamp = new Date().toISOString() }: CaptureOptions = {},
  ): Promise<TelemetryAnswer> {
    this.#opened ??= this.#open();
    const counting = await this.#opened;
    if (!ALLOWED_EVENTS.has(name)) return refused('event-not-allowed');
    if (typeof counting === 'string') return refused(counting);
    const { installation, common, queue, tallyra } = counting;
    // No `await` stands between this check and `noteCounted`, so two captures with the same key
    // can't both pass.
    if (onceKey && installation.hasCounted(onceKey)) return refused('already-sent');

    const event_id = String(properties.event_id || randomUUID());
    // Later spreads win: a caller may override a common property, and the settled `event_id`
    // replaces whatever was given. Sanitizing comes last so that it sees them all.
    const clean = sanitizeProperties({ ...common, ...properties, event_id });
    const payload = {
      event: name,
      distinct_id: installation.anonymousUserId,
      timestamp,
      properties: clean,
    };
    try {
      queue.add({ queued_at: Date.now(), payload });
      tallyra?.record(name, clean);
      // Noted after the event is queued, so that a failed `add` leaves the key unused for another
      // try.
      if (onceKey) installation.noteCounted(onceKey);
    } catch (error) {
      const { message } = error as Error;
      debugLogger.warn('Telemetry event lost', { name, error: message }, 'telemetry');
      return refused('telemetry-error');
    }
    // With 20 waiting, the batch goes out without the wait for the timer, but after this call has
    // gone on to its answer.
    if (queue.length >= BATCH_SIZE) setImmediate(() => queue.flush());
    return { queued: true, event_id };
  }

  captureError(error: unknown, area = 'unknown', properties: EventProperties = {}): Promise<TelemetryAnswer> {
    return this.capture('error_occurred', { ...describeError(error), ...properties, error_area: area });
  }

  /** One last batch. What the network doesn't take now waits for the next run. */
  async shutdown(): Promise<void> {
    clearInterval(this.#timer);
    // `#counting` is still unset while the opening runs or after it failed, and then there is
    // nothing to wait for.
    await Promise.all([this.#counting?.queue.finish(), this.#counting?.tallyra?.shutdown()]);
  }

  /** Gives the reason when nothing is counted. */
  async #open(): Promise<Counting | string> {
    const config = readTelemetryConfig(this.#env, this.#shell.app.isPackaged);
    debugLogger.info('Telemetry initialized', describe(config), 'telemetry');
    if (!config.enabled) return config.disabledReason;
    try {
      this.#counting = await this.#startCounting(config);
    } catch (error) {
      debugLogger.warn('Telemetry is off for this run', { error }, 'telemetry');
      return 'telemetry-unavailable';
    }
    // Without `unref` the timer alone would keep the process running.
    this.#timer = setInterval(() => this.#flush(), FLUSH_INTERVAL_MS).unref();
    // Sends what an earlier run left. The waiting first capture resumes before an immediate runs,
    // so its event is in the queue by then.
    setImmediate(() => this.#flush());
    return this.#counting;
  }

  async #startCounting({ apiKey, host, statistics }: EnabledConfig): Promise<Counting> {
    const { app, secrets } = this.#shell;
    const folder = join(app.getFolder('userData'), 'telemetry');
    const installation = await Installation.open(folder, secrets);
    const { anonymousUserId, installId } = installation;
    return {
      installation,
      common: {
        anonymous_user_id: anonymousUserId,
        install_id: installId,
        app_version: app.version,
        ...platformProperties(this.#env),
      },
      queue: new EventQueue<Entry>({
        file: join(folder, 'queue.jsonl'),
        // An entry from 8 days ago is 691,200,000 ms old, over the limit of 604,800,000, and isn't
        // worth sending. One without `queued_at` has an age of minus infinity and passes.
        isWorthSending: ({ payload, queued_at = Infinity }) =>
          payload !== undefined && Date.now() - queued_at <= MAX_AGE_MS,
        batchSize: BATCH_SIZE,
        send: (entries) => {
          const batch = entries.map(({ payload }) => payload);
          return postEvents(`${host}/batch/`, { api_key: apiKey, batch }, 'PostHog batch failed');
        },
        onFailure: (details) => debugLogger.warn('Telemetry flush failed', details, 'telemetry'),
      }),
      tallyra: statistics && new TallyraAnalytics({ ...statistics, deviceId: installId, queueDir: folder }),
    };
  }

  #flush(): void {
    void this.#counting?.queue.flush();
    void this.#counting?.tallyra?.flush();
  }
}

type EnabledConfig = Extract<TelemetryConfig, { enabled: true }>;

/** For the log, which must not hold the key. */
const describe = (config: TelemetryConfig) =>
  config.enabled ? { ...config, apiKey: undefined, statistics: config.statistics?.address } : config;
