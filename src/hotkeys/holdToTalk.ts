import {
  begin,
  type Command,
  commandFor,
  expire,
  type Hold,
  interrupt,
  MIN_HOLD_DURATION_MS,
  press,
  release,
  UNTOUCHED,
} from './hold.ts';

interface PressOptions {
  /** How long it must be held before it counts. */
  minHold?: number;
  /** How soon after a release it is only a key that bounces. */
  cooldown?: number;
  /** When it is taken for released; for keys whose release may never be told. */
  longest?: number;
}

/** The one key, or set of keys, that records while it is held. */
export class HoldToTalk {
  readonly #run: (command: Command) => void;
  #hold: Hold = UNTOUCHED;

  constructor(run: (command: Command) => void) {
    this.#run = run;
  }

  /** Whether it is held, or was until so many milliseconds ago. */
  wasHeldWithin(duration: number): boolean {
    return this.#hold.kind !== 'up' || performance.now() - this.#hold.since < duration;
  }

  /** Whether it is down, and may yet be too short to count. */
  get isUndecided(): boolean {
    return this.#hold.kind === 'down';
  }

  get isRecording(): boolean {
    return this.#hold.kind === 'recording';
  }

  press({ minHold = MIN_HOLD_DURATION_MS, cooldown = 0, longest }: PressOptions = {}): void {
    const pressed = press(this.#hold, performance.now(), cooldown);
    if (pressed === this.#hold) return;
    this.#become(pressed);
    const start = () => this.#become(begin(this.#hold, pressed));
    if (minHold > 0) setTimeout(start, minHold);
    else start();
    if (longest) {
      setTimeout(() => this.#become(expire(this.#hold, pressed, performance.now())), longest);
    }
  }

  /** Also for whatever else ends a press: another mode, another hotkey, a machine that slept. */
  release(): void {
    this.#become(release(this.#hold, performance.now()));
  }

  /** Whatever else this key begins is no dictation. */
  interrupt(): void {
    const interrupted = interrupt(this.#hold, performance.now());
    if (interrupted === this.#hold) return;
    this.#hold = interrupted;
    this.#run('forget');
  }

  #become(next: Hold): void {
    const command = commandFor(this.#hold, next);
    this.#hold = next;
    if (command) this.#run(command);
  }
}
