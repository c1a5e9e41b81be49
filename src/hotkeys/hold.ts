/** A shorter press is no attempt to speak. */
export const MIN_HOLD_DURATION_MS = 150;

/** Where a key is that is held to talk. Times are milliseconds of one clock. */
export type Hold = { kind: 'up' | 'down' | 'recording'; since: number };

export const UNTOUCHED: Hold = { kind: 'up', since: Number.NEGATIVE_INFINITY };

/** A key that repeats while it is held presses nothing new; one that bounces is still for `cooldown`. */
export function press(hold: Hold, now: number, cooldown = 0): Hold {
  return hold.kind === 'up' && now - hold.since >= cooldown ? { kind: 'down', since: now } : hold;
}

/** Another press may have taken the place of the one that a timer was set for. */
const isStill = (hold: Hold, pressed: Hold) => hold.kind !== 'up' && hold.since === pressed.since;

/** What the delayed start of a press may still do. */
export function begin(hold: Hold, pressed: Hold): Hold {
  return isStill(hold, pressed) ? { ...hold, kind: 'recording' } : hold;
}

/** A press that has lasted too long counts as released. */
export function expire(hold: Hold, pressed: Hold, now: number): Hold {
  return isStill(hold, pressed) ? release(hold, now) : hold;
}

export function release(hold: Hold, now: number): Hold {
  return hold.kind === 'up' ? hold : { kind: 'up', since: now };
}

/** Another key so soon makes it a shortcut of another program. */
export function interrupt(hold: Hold, now: number): Hold {
  return hold.kind === 'down' ? release(hold, now) : hold;
}

/** `listen` comes with the press: if it is held, all counts that is said from then on. `forget` says that it won't be. */
export type Command = 'listen' | 'start' | 'stop' | 'hide' | 'forget';

/** What a step from one state to the next asks of the dictation. */
export function commandFor(before: Hold, after: Hold): Command | undefined {
  if (before.kind === after.kind) return undefined;
  if (after.kind === 'down') return 'listen';
  if (after.kind === 'recording') return 'start';
  return before.kind === 'recording' ? 'stop' : 'hide';
}
