/** Slower than that no key repeats, and no later does it begin to. */
const LONGEST_INTERVAL_MS = 250;
const LONGEST_DELAY_MS = 1000;

/** For what a shortcut calls whose key repeats at a pace that nobody tells: it acts once for each press. */
export function oncePerPress(act: () => void): () => void {
  let last = Number.NEGATIVE_INFINITY;
  let waiting: NodeJS.Timeout | undefined;
  return () => {
    const now = performance.now();
    const gap = now - last;
    last = now;
    clearTimeout(waiting);
    if (gap > LONGEST_DELAY_MS) act();
    // The first repeat or another press: only a repeat has others behind it.
    else if (gap > LONGEST_INTERVAL_MS) waiting = setTimeout(act, LONGEST_INTERVAL_MS);
  };
}

/** How the keyboard repeats a key that is held, as its owner has set it. */
export interface KeyRepeat {
  delay: number;
  interval: number;
}

/** So much earlier or later than its owner wants does a keyboard repeat. */
const TOLERANCE_MS = 15;
/** How late the news come of what isn't busy. */
const NEWS_MS = 30;
/** Nobody taps a key again so soon. */
const SHORTEST_GAP_MS = 100;

type Kind = 'up' | 'pressed' | 'repeating';

/** Whether a key of which was told so long ago is only repeated now, and not pressed again. */
export function isRepeat(kind: Kind, gap: number, { delay }: KeyRepeat): boolean {
  if (kind === 'repeating' || Math.abs(gap) < SHORTEST_GAP_MS) return true;
  return kind === 'pressed' && Math.abs(gap - delay) <= TOLERANCE_MS;
}

interface Owner {
  repeat: KeyRepeat;
  press(): void;
  /** One that was never repeated may have been as short as a touch. */
  release(wasRepeated: boolean): void;
  /** Fulfilled when all has been told that happened until now: what is busy tells late. */
  catchUp(): Promise<void>;
}

/** A key of which only presses and repeats are told: it is released when it doesn't repeat any more. */
export class RepeatedKey {
  readonly #owner: Owner;
  #state: { kind: Kind; at: number } = { kind: 'up', at: Number.NEGATIVE_INFINITY };
  #timer: NodeJS.Timeout | undefined;

  constructor(owner: Owner) {
    this.#owner = owner;
  }

  /** Times are milliseconds of one clock. */
  tell(at: number): void {
    const { repeat } = this.#owner;
    const { kind, at: last } = this.#state;
    const isNew = !isRepeat(kind, at - last, repeat);
    clearTimeout(this.#timer);
    this.#state = { kind: isNew ? 'pressed' : kind === 'up' ? 'up' : 'repeating', at };
    if (this.#state.kind === 'up') return; // the last news of an earlier press
    const next = isNew ? repeat.delay : repeat.interval;
    this.#timer = setTimeout(() => this.#endUnlessRepeated(), next + NEWS_MS);
    if (isNew) this.#owner.press();
  }

  async #endUnlessRepeated(): Promise<void> {
    const last = this.#state;
    await this.#owner.catchUp();
    setTimeout(() => {
      if (this.#state !== last) return;
      this.#state = { kind: 'up', at: last.at };
      this.#owner.release(last.kind === 'repeating');
    }, NEWS_MS);
  }
}
