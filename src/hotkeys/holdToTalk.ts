import {
  begin,
  type Command,
  commandFor,
  type Hold,
  MIN_HOLD_DURATION_MS,
  press,
  release,
  UNTOUCHED,
} from './hold.ts';

/** One key, or set of keys, that records while it is held. */
export class HoldToTalk {
  readonly #run: (command: Command) => void;
  readonly #minHold: number;
  readonly #cooldown: number;
  #hold: Hold = UNTOUCHED;

  constructor(run: (command: Command) => void, { minHold = MIN_HOLD_DURATION_MS, cooldown = 0 } = {}) {
    this.#run = run;
    this.#minHold = minHold;
    this.#cooldown = cooldown;
  }

  get isActive(): boolean {
    return this.#hold.kind !== 'up';
  }

  press(): void {
    const pressed = press(this.#hold, performance.now(), this.#cooldown);
    if (pressed === this.#hold) return;
    this.#hold = pressed;
    const start = () => this.#become(begin(this.#hold, pressed));
    if (this.#minHold > 0) setTimeout(start, this.#minHold);
    else start();
  }

  /** Also for whatever else ends a press: another mode, another hotkey, a machine that slept. */
  release(): void {
    this.#become(release(this.#hold, performance.now()));
  }

  #become(next: Hold): void {
    const command = commandFor(this.#hold, next);
    this.#hold = next;
    if (command) this.#run(command);
  }
}
