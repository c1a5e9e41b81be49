/*
 * Turns a chosen state, a press, a presence and the voice into the numbers of one frame. The
 * setters mostly give springs new targets, and `tick` moves everything and writes the results into
 * `surface` and `progress`. Both objects are changed in place, so a reader may keep them but sees
 * them change with each tick. Time passes only through `tick`, which also drives the swaps of the
 * dots and the ending that `conclude` starts.
 */
import { clamp } from '../../../base/common/clamp.ts';
import { Spring } from './spring.ts';

/** The voice in three bands, each from 0 to 1. */
export interface Bands {
  low: number;
  mid: number;
  high: number;
}

export type CapsuleState = keyof typeof CAPSULE_STATES;

/**
 * `idle` and `listening` share their flags and so look alike, but only `listening` cuts a running
 * ending short in `select`. An answer shows neither wave nor dots.
 */
export const CAPSULE_STATES = {
  idle: { waveActive: true, fluidDotsActive: false },
  listening: { waveActive: true, fluidDotsActive: false },
  thinking: { waveActive: false, fluidDotsActive: true },
  answer: { waveActive: false, fluidDotsActive: false },
};

export const WAVE_SHOW_SPRING = { response: 0.314, dampingRatio: 1 };
export const WAVE_HIDE_SPRING = { response: 0.3, dampingRatio: 1 };
export const PRESS_SPRING = { response: 0.28, dampingRatio: 1 };
export const DOTS_APPEAR_SPRING = { response: 0.314, dampingRatio: 1 };
export const DOT_PROGRESS_SPRING = { duration: 0.9, bounce: 0.55 };
export const GATHER_SPRING = { response: 0.5, dampingRatio: 1 };
export const GATHER_RELEASE_SPRING = { duration: 0.55, bounce: 0.5 };
export const CHARGE_SPRING = { response: 0.18, dampingRatio: 1 };
export const ANSWER_SPRING = { response: 0.5, dampingRatio: 0.8 };
export const APPEAR_SPRING = { response: 0.1, dampingRatio: 1 };

/** Times in seconds, rates a second. */
const DOT_COUNT = 6;
/**
 * The sixth dot starts 5 * 0.2 = 1 s after the first, well within the 2.5 s between swaps.
 */
const DOT_STAGGER = 0.2;
const SWAP_INTERVAL = 2.5;
const GATHER_TIME = 0.6;
const CHARGE_TIME = 0.3;
const FLASH_DECAY = 7;
const FLASH_FLOOR = 0.001;
/**
 * With a mass of one, a damping of 40 is 2 * sqrt(400), which is critical: the shape settles
 * without swinging. Change both together to keep that.
 */
const SHAPE_STIFFNESS = 400;
const SHAPE_DAMPING = 40;
/**
 * Steps must stay small for these forces. From -1 towards 1, a single step of 0.1 s would give a
 * velocity of 80 and land on 7; a step of 1/30 s lands near -0.11.
 */
const SHAPE_SUBSTEP = 1 / 30;
const SHAPE_STEP_CAP = 0.1;
const WAVE_PHASE_PERIOD = 62.831848;
const WAVE_BASE_SPEED = -2.5;
const WAVE_VOICE_SPEED = -12;
const ACTIVITY_GAIN = 0.4;

/** What the renderer draws from; the values are fresh after every tick. */
export interface CapsuleSurface {
  /** How much of the whole capsule is there, from 0 to 1. */
  presence: number;
  waveOpacity: number;
  wavePhase: number;
  /** From -1, all hidden, to 1, like `dotsResolved`. */
  waveResolved: number;
  sharedResolved: number;
  dotsAppear: number;
  dotsResolved: number;
  effectScale: number;
  waveLayerOpacity: number;
  press: number;
  gather: number;
  charge: number;
  flash: number;
  answer: number;
}

/** CSS pixels. */
const sizes = {
  expanded: { width: 89.6, height: 63 },
  answer: { width: 460, height: 150 },
};

export type CapsuleSizes = typeof sizes;
export type CapsuleMotion = ReturnType<typeof createCapsuleMotion>;

/**
 * The loudest band counts, and a missing one is 0. A full band gives 0.4, which takes the wave
 * from -2.5 to -7.3 a second.
 */
export function waveActivity({ low = 0, mid = 0, high = 0 }: Partial<Bands>): number {
  return clamp(Math.max(low, mid, high) * ACTIVITY_GAIN);
}

/**
 * Returns a new object on each call, which `createCapsuleMotion` needs, as it changes one of them
 * in place.
 */
export function capsuleShapeTargets(state: CapsuleState) {
  return CAPSULE_STATES[state].fluidDotsActive
    ? { fluidDots: 1, effectScale: 2 / 3 }
    : { fluidDots: -1, effectScale: 1 };
}

/** Turns a state and the voice into the numbers from which the capsule is drawn. */
export function createCapsuleMotion() {
  let state: CapsuleState = 'idle';
  const surface: CapsuleSurface = {
    presence: 0,
    waveOpacity: 0,
    wavePhase: 0,
    waveResolved: -1,
    sharedResolved: 0,
    dotsAppear: 0,
    dotsResolved: -1,
    effectScale: 1,
    waveLayerOpacity: 0,
    press: 0,
    gather: 0,
    charge: 0,
    flash: 0,
    answer: 0,
  };
  /** How far each dot has crossed to the opposite side of the ring. */
  const progress = Array.from({ length: DOT_COUNT }, () => ({ value: 0 }));

  const presence = new Spring(0, APPEAR_SPRING);
  const waveOpacity = new Spring(0, WAVE_SHOW_SPRING);
  const dotsAppear = new Spring(0, DOTS_APPEAR_SPRING);
  const press = new Spring(0, PRESS_SPRING);
  const dots = progress.map(() => new Spring(0, DOT_PROGRESS_SPRING));
  const gather = new Spring(0, GATHER_SPRING);
  const charge = new Spring(0, CHARGE_SPRING);
  const answer = new Spring(0, ANSWER_SPRING);

  // `stepShape` writes into this object, so the target needs one of its own. If they shared one,
  // the distance would stay zero and nothing would move.
  const shape = capsuleShapeTargets(state);
  const shapeVelocity = { fluidDots: 0, effectScale: 0 };
  let shapeTarget = capsuleShapeTargets(state);

  let side = 0;
  let previousSide = 0;
  let heldTime = 0;
  // Infinity means that no swap is under way: no delay exceeds it, so all dots aim for `side`.
  let timeSinceSwap = Number.POSITIVE_INFINITY;

  let finishing: 'gather' | 'charge' | undefined;
  let finishingTime = 0;
  let flash = 0;

  function stepShape(seconds: number): void {
    // Time beyond 0.1 s is dropped, so after a long frame the shape lags behind the other springs
    // instead of leaping.
    for (let left = clamp(seconds, 0, SHAPE_STEP_CAP); left > 0; left -= SHAPE_SUBSTEP) {
      const step = Math.min(left, SHAPE_SUBSTEP);
      for (const key of ['fluidDots', 'effectScale'] as const) {
        const pull = -SHAPE_STIFFNESS * (shape[key] - shapeTarget[key]) - SHAPE_DAMPING * shapeVelocity[key];
        shapeVelocity[key] += pull * step;
        // Uses the velocity just updated, not the one before; the order of these two lines is part
        // of what keeps the steps stable.
        shape[key] += shapeVelocity[key] * step;
      }
    }
  }

  // Resets the plan, not the springs: dots on the far side glide back in the ticks that follow.
  function resetDots(): void {
    side = 0;
    previousSide = 0;
    heldTime = 0;
    timeSinceSwap = Number.POSITIVE_INFINITY;
  }

  function resetFinishing(): void {
    finishing = undefined;
    finishingTime = 0;
    flash = 0;
    gather.jump(0);
    // The release left its bouncing spring in place, so the gathering one is restored here.
    gather.setOptions(GATHER_SPRING);
    charge.jump(0);
  }

  /** The dots gather, charge, and are released with a flash. */
  function stepFinishing(seconds: number): void {
    if (!finishing) return;
    finishingTime += seconds;
    // Both limits count from `conclude`, and one tick passes at most one of them. After a single
    // frame of 1 s the dots begin to charge, and the next tick releases them.
    if (finishing === 'gather' && finishingTime >= GATHER_TIME) {
      finishing = 'charge';
      charge.setTarget(1, CHARGE_SPRING);
    } else if (finishing === 'charge' && finishingTime >= GATHER_TIME + CHARGE_TIME) {
      finishing = undefined;
      flash = 1;
      gather.setTarget(0, GATHER_RELEASE_SPRING);
      charge.jump(0);
    }
  }

  /** While thinking, the dots change sides from time to time, one after the other. */
  function stepDots(seconds: number): void {
    // The wait counts only while the dots are more than half formed, and it stands still during an
    // ending. A swap that has already begun still finishes.
    if (state !== 'thinking' || surface.dotsResolved <= 0) resetDots();
    else if (!finishing) heldTime += seconds;
    if (heldTime >= SWAP_INTERVAL) {
      heldTime = 0;
      previousSide = side;
      side = 1 - side;
      timeSinceSwap = 0;
    }
    timeSinceSwap += seconds;
    dots.forEach((dot, index) => {
      // Half a second after a swap, dots 0 to 2 aim for the new side, while dots 3 to 5, with
      // delays from 0.6 s, keep to the old one.
      dot.setTarget(DOT_STAGGER * index > timeSinceSwap ? previousSide : side);
      (progress[index] as { value: number }).value = dot.step(seconds);
    });
  }

  return {
    sizes,
    surface: surface as Readonly<CapsuleSurface>,
    progress: progress as readonly { readonly value: number }[],
    get state(): CapsuleState {
      return state;
    },

    select(name: CapsuleState): void {
      const { waveActive } = CAPSULE_STATES[name];
      const target = capsuleShapeTargets(name);
      // The speed is dropped only when the shape changes direction. Going from `listening` to
      // `idle`, or selecting the same state twice, doesn't make it stall.
      if (target.fluidDots !== shapeTarget.fluidDots) {
        shapeVelocity.fluidDots = 0;
        shapeVelocity.effectScale = 0;
      }
      state = name;
      heldTime = 0;
      shapeTarget = target;
      waveOpacity.setTarget(waveActive ? 1 : 0, waveActive ? WAVE_SHOW_SPRING : WAVE_HIDE_SPRING);
      if (name !== 'thinking') resetDots();
      // `idle` and `answer` leave a running ending alone, so the flash can still play out after
      // the state has changed.
      if (name === 'listening' || name === 'thinking') resetFinishing();
      answer.setTarget(name === 'answer' ? 1 : 0);
    },

    /** Ends the thinking; answers how long that takes in milliseconds, 0 when there is nothing to end. */
    conclude(): number {
      // A second call during an ending returns 0 and doesn't restart it, so a caller can tell
      // whether there is something to wait for.
      if (state !== 'thinking' || finishing) return 0;
      finishing = 'gather';
      finishingTime = 0;
      heldTime = 0;
      gather.setTarget(1, GATHER_SPRING);
      return Math.round((GATHER_TIME + CHARGE_TIME) * 1000);
    },

    /** Lets the whole capsule come, or fade with whatever it shows. */
    setPresent(isPresent: boolean): void {
      presence.setTarget(isPresent ? 1 : 0, isPresent ? APPEAR_SPRING : WAVE_HIDE_SPRING);
    },

    setPressed(isPressed: boolean): void {
      press.setTarget(isPressed ? 1 : 0);
    },

    // The order matters: each step reads what earlier ones wrote in the same tick, and a changed
    // order would show some values a frame late.
    tick(seconds: number, bands: Partial<Bands>): void {
      surface.presence = presence.step(seconds);
      surface.waveOpacity = waveOpacity.step(seconds);
      surface.press = press.step(seconds);
      stepShape(seconds);
      surface.dotsResolved = shape.fluidDots;
      surface.effectScale = shape.effectScale;
      surface.waveResolved = 2 * surface.waveOpacity - 1;
      // At a wave opacity of 0.75 the wave gives 0.5. The larger of wave and dots wins, and 0 is
      // the floor when both are hidden.
      surface.sharedResolved = Math.max(surface.waveResolved, surface.dotsResolved, 0);
      surface.waveLayerOpacity = 0.98 * clamp(surface.waveOpacity);

      const speed = WAVE_BASE_SPEED + WAVE_VOICE_SPEED * waveActivity(bands);
      const phase = (surface.wavePhase + speed * seconds) % WAVE_PHASE_PERIOD;
      // The remainder keeps its sign in JavaScript, and the speed is negative. A phase of -0.03
      // becomes about 62.80, so it stays from 0 up to the period.
      surface.wavePhase = (phase + WAVE_PHASE_PERIOD) % WAVE_PHASE_PERIOD;

      // While the wave still shrinks: the light that it becomes is theirs.
      dotsAppear.setTarget(CAPSULE_STATES[state].fluidDotsActive ? 1 : 0);
      surface.dotsAppear = dotsAppear.step(seconds);

      // Must come before the two springs below, so that a new target or a jump shows in this very
      // tick.
      stepFinishing(seconds);
      surface.gather = gather.step(seconds);
      surface.charge = charge.step(seconds);
      surface.answer = answer.step(seconds);
      flash *= Math.exp(-FLASH_DECAY * seconds);
      // The decay alone would never reach zero; from 1 it falls below the floor after about a
      // second.
      if (flash < FLASH_FLOOR) flash = 0;
      surface.flash = flash;

      // Comes after the shape, because `stepDots` reads this tick's `dotsResolved`.
      stepDots(seconds);
    },
  };
}
