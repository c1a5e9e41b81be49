/*
 * Checks the capsule's springs, motion and layout by numbers alone, without a canvas or a real
 * clock. Most cases let `start` select a state and settle it, then use `run` to advance in even
 * frames and read `surface` or `progress`. The waits are chosen to fall just before or after the
 * motion's own time limits, so a change to those constants moves the expected values too. The
 * layout cases feed a settled surface into `capsuleLayout` and compare pixels.
 */
import { expect, it } from 'vitest';
import { levelToBands, SILENT_BANDS } from './capsuleAnimation.ts';
import { capsuleLayout } from './capsuleLayout.ts';
import {
  type CapsuleMotion,
  type CapsuleState,
  createCapsuleMotion,
  WAVE_SHOW_SPRING,
} from './capsuleMotion.ts';
import { resolveSpringParameters, type SpringOptions, stepSpring } from './spring.ts';

const FRAME = 1 / 60;

/**
 * Rounds to whole frames, so 0.58 s becomes 35 ticks, or about 0.583 s.
 */
function run(motion: CapsuleMotion, seconds: number, bands = SILENT_BANDS): void {
  for (let frame = 0; frame < Math.round(seconds / FRAME); frame++) motion.tick(FRAME, bands);
}

function start(state: CapsuleState, seconds: number): CapsuleMotion {
  const motion = createCapsuleMotion();
  motion.select(state);
  run(motion, seconds);
  return motion;
}

// Compares one jump of 0.4 s with some 40,000 tiny steps of the same forces, from 3 towards 1.
// Dividing the velocities by ten loosens their tolerance to 0.05, while the values must agree
// within 0.005.
it.each<[name: string, spring: SpringOptions]>([
  ['critically damped', WAVE_SHOW_SPRING],
  ['bouncing', { duration: 0.9, bounce: 0.55 }],
  ['undamped', { response: 0.5, dampingRatio: -1 }],
  ['sluggish', { stiffness: 100, damping: 50, mass: 2 }],
  ['without a pull', { stiffness: 0, damping: 3 }],
  ['free', { stiffness: 0, damping: 0 }],
])('a %s spring is after one long step where its forces take it', (_, options) => {
  const { mass, stiffness, damping } = resolveSpringParameters(options);
  let value = 3;
  let velocity = -2;
  const step = 1e-5;
  for (let time = 0; time < 0.4; time += step) {
    velocity -= ((stiffness * (value - 1) + damping * velocity) / mass) * step;
    value += velocity * step;
  }
  const jumped = stepSpring(3, -2, 1, resolveSpringParameters(options), 0.4);
  expect(jumped.value).toBeCloseTo(value, 2);
  expect(jumped.velocity / 10).toBeCloseTo(velocity / 10, 2);
});

it.each<[voice: string, level: number, turns: number]>([
  ['silence', 0, 2.5],
  ['the loudest voice', 1.5, 7.3],
])('to %s the wave runs at its own speed', (_, level, speed) => {
  const motion = start('listening', 1);
  const before = motion.surface.wavePhase;
  run(motion, 1, levelToBands(level));
  const period = 62.831848;
  // The phase falls and wraps, so the period is added before the remainder. The loudest voice
  // gives 2.5 + 12 * 0.4 = 7.3.
  expect((before - motion.surface.wavePhase + period) % period).toBeCloseTo(speed);
  expect(motion.surface).toMatchObject({ dotsResolved: -1, effectScale: 1, dotsAppear: 0 });
  expect(motion.surface.waveOpacity).toBeCloseTo(1);
});

it('turns the wave into dots, which change sides one after the other', () => {
  const motion = start('listening', 1);
  motion.select('thinking');
  // The wait for a swap starts once the dots pass the halfway point, after nearly 0.1 s. The swap
  // thus comes near 2.6 s: none has moved at 2.4 s, and at 3.1 s only the dots with delays of 0,
  // 0.2 and 0.4 s have.
  run(motion, 2.4);
  expect(motion.surface.dotsResolved).toBeCloseTo(1);
  expect(motion.surface.waveOpacity).toBeCloseTo(0);
  expect(motion.progress.map(({ value }) => value)).toEqual([0, 0, 0, 0, 0, 0]);
  run(motion, 0.7);
  expect(motion.progress.map(({ value }) => value > 0)).toEqual([true, true, true, false, false, false]);
  run(motion, 1.9);
  // Zero digits allow a difference of one half, because the last dots may still be bouncing.
  for (const { value } of motion.progress) expect(value).toBeCloseTo(1, 0);
  motion.select('listening');
  run(motion, 3);
  for (const { value } of motion.progress) expect(value).toBeCloseTo(0);
});

it('survives a long frame', () => {
  const motion = start('listening', 1);
  motion.select('thinking');
  // Each of these frames moves the shape by only 0.1 s, so twenty of them make 2 s of its motion.
  for (let frame = 0; frame < 20; frame++) {
    motion.tick(0.4, SILENT_BANDS);
    expect(Math.abs(motion.surface.dotsResolved)).toBeLessThanOrEqual(1.01);
  }
  expect(motion.surface.dotsResolved).toBeCloseTo(1);
});

it('gathers and charges the dots before it lets them go with a flash', () => {
  expect(start('listening', 1).conclude()).toBe(0);
  const motion = start('thinking', 1);
  expect(motion.conclude()).toBe(900);
  expect(motion.conclude()).toBe(0);
  run(motion, 0.58);
  expect(motion.surface).toMatchObject({ charge: 0, flash: 0 });
  run(motion, 0.28);
  expect(motion.surface.gather).toBeCloseTo(1, 1);
  expect(motion.surface.charge).toBeGreaterThan(0.9);
  // The release comes at 0.9 s, and the flash has faded for some 0.06 s when it is read.
  run(motion, 0.1);
  expect(motion.surface.flash).toBeGreaterThan(0.5);
  run(motion, 2);
  expect(motion.surface).toMatchObject({ charge: 0, flash: 0 });
  expect(motion.surface.gather).toBeCloseTo(0, 1);
});

const panel = { width: 168, height: 119, dpr: 1 };

// Listening at one pixel per CSS pixel: 89.6 wide plus two margins of 20 * 0.7 gives 117.6. The
// answer is held to 300 - 48 = 252, and two full margins make it 292.
it.each<[CapsuleState, typeof panel, object]>([
  [
    'listening',
    panel,
    {
      panelSize: [117.6, 91],
      panelOrigin: [25.2, 14],
      cornerRadius: 31.5,
      effectSize: [106, 74],
      effectOrigin: [31, 22.5],
    },
  ],
  [
    'thinking',
    panel,
    {
      panelSize: [91, 91],
      panelOrigin: [38.5, 14],
      cornerRadius: 31.5,
      effectSize: [74, 74],
      effectOrigin: [47, 22.5],
    },
  ],
  [
    'listening',
    { width: 336, height: 238, dpr: 2 },
    {
      panelSize: [235.2, 182],
      panelOrigin: [50.4, 28],
      cornerRadius: 63,
      effectSize: [211, 149],
      effectOrigin: [62.5, 44.5],
    },
  ],
  [
    'answer',
    { width: 300, height: 200, dpr: 1 },
    { panelSize: [292, 190], cornerRadius: 44, containerStrength: 0.9 },
  ],
])('lays %s out in %j', (state, canvas, expected) => {
  const { surface, sizes } = start(state, 5);
  const layout = capsuleLayout(canvas, surface, sizes);
  // Rounds each number to three decimals, since `toMatchObject` compares exactly and springs and
  // fractions leave tiny remainders.
  const rounded = JSON.parse(JSON.stringify(layout), (_, value) =>
    typeof value === 'number' ? Math.round(value * 1000) / 1000 : value,
  );
  expect(rounded).toMatchObject(expected);
});
