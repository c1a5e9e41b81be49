/**
 * Moves a number towards a target the way a damped spring would. Each form of SpringOptions is
 * turned into the same SpringParameters, and every step passes these with value, velocity and
 * target to stepSpring, then stores the new value and velocity. As the velocity carries over, a
 * target or options changed on the way bend the movement instead of starting it afresh.
 */
export interface SpringParameters {
  mass: number;
  stiffness: number;
  damping: number;
  /** Radians a second. */
  naturalAngularFrequency: number;
}

/** Three ways to say how a spring moves; times are in seconds. */
export type SpringOptions =
  | { stiffness: number; damping: number; mass?: number }
  | { duration: number; bounce: number }
  | { response: number; dampingRatio: number };

export function springFromResponse(response: number, dampingRatio: number): SpringParameters {
  // The floor keeps a response of 0 from dividing by zero. A response of 0.5 gives 12.57 radians a
  // second, so a stiffness of about 158.
  const frequency = (2 * Math.PI) / Math.max(response, 0.0001);
  return {
    mass: 1,
    stiffness: frequency ** 2,
    damping: 2 * Math.max(dampingRatio, 0) * frequency,
    naturalAngularFrequency: frequency,
  };
}

export function resolveSpringParameters(options: SpringOptions): SpringParameters {
  if ('stiffness' in options) {
    const { stiffness, damping } = options;
    // A mass of 0 becomes 1 as well, since it is divided by later.
    const mass = options.mass || 1;
    return { mass, stiffness, damping, naturalAngularFrequency: Math.sqrt(stiffness / mass) };
  }
  if ('duration' in options) {
    // A bounce of 0.3 gives a damping ratio of 0.7. A negative one counts as 0, and from 0.95 on
    // the ratio stays at 0.05, so that the swinging still dies down.
    return springFromResponse(options.duration, Math.max(0.05, 1 - Math.max(0, options.bounce)));
  }
  return springFromResponse(options.response, options.dampingRatio);
}

/** Where a spring is after a time, however long: solved, not summed up in steps. */
export function stepSpring(
  value: number,
  velocity: number,
  target: number,
  { mass, damping, naturalAngularFrequency }: SpringParameters,
  seconds: number,
): { value: number; velocity: number } {
  const offset = value - target;
  if (seconds <= 0 || (offset === 0 && velocity === 0)) return { value, velocity };
  const decay = damping / (2 * mass);
  const push = velocity + decay * offset;

  // Too little damping to stop at the target: it swings around it, ever less.
  if (decay < naturalAngularFrequency) {
    const frequency = Math.sqrt(naturalAngularFrequency ** 2 - decay ** 2);
    const fade = Math.exp(-decay * seconds);
    const cos = Math.cos(frequency * seconds);
    const sin = Math.sin(frequency * seconds);
    const swing = offset * cos + (push / frequency) * sin;
    return {
      value: target + fade * swing,
      velocity: fade * (push * cos - frequency * offset * sin - decay * swing),
    };
  }
  // So much damping that it creeps in without swinging, as the sum of a slow and a fast decay.
  if (decay > naturalAngularFrequency) {
    const spread = Math.sqrt(decay ** 2 - naturalAngularFrequency ** 2);
    const slow = -decay + spread;
    const fast = -decay - spread;
    const slowPart = ((velocity - fast * offset) / (slow - fast)) * Math.exp(slow * seconds);
    const fastPart = (offset - (velocity - fast * offset) / (slow - fast)) * Math.exp(fast * seconds);
    return { value: target + slowPart + fastPart, velocity: slow * slowPart + fast * fastPart };
  }
  // Exactly between the two, where both formulas above would divide by zero. From 0 to 1 at rest,
  // with a decay of 10, it is at 0.264 after 0.1 s.
  const fade = Math.exp(-decay * seconds);
  const way = offset + push * seconds;
  return { value: target + fade * way, velocity: fade * (push - decay * way) };
}

/** A value that follows its target. */
export class Spring {
  value: number;
  velocity = 0;
  target: number;
  parameters: SpringParameters;

  constructor(value: number, options: SpringOptions) {
    this.value = value;
    this.target = value;
    this.parameters = resolveSpringParameters(options);
  }

  setOptions(options: SpringOptions): void {
    this.parameters = resolveSpringParameters(options);
  }

  setTarget(target: number, options?: SpringOptions): void {
    if (options) this.setOptions(options);
    this.target = target;
  }

  jump(value: number): void {
    this.value = value;
    this.target = value;
    // With no offset and no velocity, later steps leave it where it is.
    this.velocity = 0;
  }

  step(seconds: number): number {
    Object.assign(this, stepSpring(this.value, this.velocity, this.target, this.parameters, seconds));
    return this.value;
  }
}
