/** A shorter press is no attempt to speak. */
export const MIN_HOLD_DURATION_MS = 150;

/** Where a key is that is held to talk. Times are milliseconds of one clock. */
export type Hold = { kind: 'up' | 'down' | 'recording'; since: number };

export const UNTOUCHED: Hold = { kind: 'up', since: Number.NEGATIVE_INFINITY };

/** A key that repeats while it is held presses nothing new; one that bounces is still for `cooldown`. */
export function press(hold: Hold, now: number, cooldown = 0): Hold {
  return hold.kind === 'up' && now - hold.since >= cooldown ? { kind: 'down', since: now } : hold;
}

/** The delayed start of one press; another may have taken its place. */
export function begin(hold: Hold, pressed: Hold): Hold {
  return hold === pressed && hold.kind === 'down' ? { ...hold, kind: 'recording' } : hold;
}

export function release(hold: Hold, now: number): Hold {
  return hold.kind === 'up' ? hold : { kind: 'up', since: now };
}

export type Command = 'start' | 'stop' | 'hide';

/** What a step from one state to the next asks of the dictation. */
export function commandFor(before: Hold, after: Hold): Command | undefined {
  if (before.kind === after.kind || after.kind === 'down') return undefined;
  if (after.kind === 'recording') return 'start';
  return before.kind === 'recording' ? 'stop' : 'hide';
}
