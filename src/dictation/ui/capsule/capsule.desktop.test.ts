/*
 * Checks the capsule by the colours that reach the screen, not by what the page believes it has
 * drawn. One stage serves all the tests; each opens a capsule at the same place, and the stage is
 * reset afterwards. A test sends commands into the page and then polls a few pixels until they are
 * close enough to the expected ones, since drawing takes an unknown time.
 */
import { setTimeout } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { type Capsule, openCapsules } from '../../../../test/capsule/openCapsules.ts';
import type { Stretch } from '../../../../test/capsule/stage.tsx';

const PLACE = { x: 20, y: 20 };
const WHITE = '#ffffff';

let stage: Awaited<ReturnType<typeof openCapsules>>;
let capsule: Capsule;
beforeAll(async () => {
  stage = await openCapsules({ width: 400, height: 300 });
});
beforeEach(async () => {
  capsule = await stage.open(PLACE.x, PLACE.y, WHITE);
});
afterEach(() => stage.reset());
// The stage is undefined if opening it failed; that failure should be the one reported.
afterAll(() => stage?.close());

/**
 * Spots count from the capsule's corner: (84, 34) is read at (104, 54) of the desktop.
 */
const look = (x: number, y: number) => stage.desktop.pixel(PLACE.x + x, PLACE.y + y);

/**
 * Red, green and blue of a `#rrggbb` colour: '#34c759' gives 52, 199 and 89.
 */
const channels = (color: string) =>
  [1, 3, 5].map((place) => Number.parseInt(color.slice(place, place + 2), 16));

/**
 * The widest gap in a single channel: '#07100e' and '#0b1717' differ by 4, 7 and 9, so by 9.
 */
function difference(one: string, other: string): number {
  const others = channels(other);
  return Math.max(...channels(one).map((value, index) => Math.abs(value - (others[index] ?? 0))));
}

type Spot = [x: number, y: number, color: string];

/** Fulfilled when the panel has about these colours. */
const expectLook = (spots: Spot[]) =>
  expect.poll(() => spots.filter(([x, y, color]) => difference(look(x, y), color) > 32)).toEqual([]);

/** White lies around the pill, and around the smaller circle that it becomes. */
const pill: Spot[] = [
  [36, 60, WHITE],
  [42, 34, WHITE],
  [50, 40, '#07100e'],
  [84, 34, '#080f0d'],
  [84, 86, '#0b1717'],
];
const circle: Spot[] = [
  [50, 60, WHITE],
  [60, 34, WHITE],
  [60, 60, '#111316'],
  [84, 34, '#121111'],
];
/**
 * This spot is dark in both the pill and the circle, so white here means that neither is drawn.
 */
const nothing: Spot[] = [[84, 34, WHITE]];

// The last two rows stop in the middle of a change. In the fading one the edge has a red of 136,
// about midway between the pill's 8 and the 255 of white.
test.each<[phase: string, stretches: Stretch[], spots: Spot[]]>([
  ['silence', [['listening', 1]], [...pill, [84, 52, '#446053'], [84, 60, '#46ac75'], [84, 68, '#15322e']]],
  ['a quiet voice', [['listening', 1, 0.3]], [...pill, [84, 52, '#69f9ed'], [84, 64, '#57bb6a']]],
  ['a loud voice', [['listening', 1.2, 1]], [...pill, [84, 48, '#25b338'], [84, 60, '#96ffd1']]],
  [
    'thinking',
    [
      ['listening', 1],
      ['thinking', 1.5],
    ],
    [...circle, [84, 48, WHITE], [84, 58, '#2b2f35'], [84, 68, WHITE]],
  ],
  [
    'a wave that becomes dots',
    [
      ['listening', 1],
      ['thinking', 0.08],
    ],
    [[84, 60, '#b6bec0']],
  ],
  [
    'a wave that fades',
    [
      ['listening', 1],
      ['fading', 0.08],
    ],
    [
      [36, 60, WHITE],
      [84, 34, '#888a8a'],
      [84, 60, '#abecce'],
    ],
  ],
])('looks as it should: %s', async (_, stretches, spots) => {
  await capsule.run('draw', ...stretches);
  await expectLook(spots);
});

test('moves as long as it is shown, and no longer', async () => {
  await capsule.run('show', { phase: 'listening', audioLevel: 0.5 });
  await expectLook(pill);
  await setTimeout(1000); // by then it has its shape
  // Taken only after the pause, or the capsule's arrival would pass for the movement of its wave.
  const before = look(84, 52);
  await expect.poll(() => difference(look(84, 52), before)).toBeGreaterThan(32);

  await capsule.run('hide');
  await expectLook(nothing);
  // How many frames were added within 100 ms. It is polled, as a few may still come after the
  // panel looks empty.
  const framesSoon = async () => {
    const frames = await capsule.run('countFrames');
    await setTimeout(100);
    return (await capsule.run('countFrames')) - frames;
  };
  await expect.poll(framesSoon).toBe(0);
});

test('goes on after its context was lost in the middle of a dictation', async () => {
  // The canvas and the div around it each have their own mark; both must be gone before this is
  // false.
  const isFallback = () =>
    capsule.page.run(
      `[...document.querySelectorAll('[data-fallback], [data-renderer-fallback]')].length > 0`,
    );
  // The extension is kept on `globalThis`, because a lost context no longer hands it out and
  // `restoreContext` needs the same one.
  const tellContext = (what: string) =>
    capsule.page.run(
      `(globalThis.loss ??= document.querySelector('canvas').getContext('webgl2').getExtension('WEBGL_lose_context')).${what}()`,
    );
  await capsule.run('show', { phase: 'listening', audioLevel: 0.5 });
  await expectLook(pill);
  await tellContext('loseContext');
  await expect.poll(isFallback).toBe(true);
  await expectLook([...nothing, [84, 60, '#34c759']]);
  // The phase changes while nothing can be drawn, so the circle below shows that the restored
  // capsule takes up the current state.
  await capsule.run('show', { phase: 'transcribing' });
  await tellContext('restoreContext');
  await expect.poll(isFallback).toBe(false);
  await expectLook(circle);
});

test('draws once a phase to people who want less motion, and nothing when it is gone', async () => {
  // `CapsuleAnimation` asks this once, when it is made, so the answer has to be replaced before
  // that. `void` keeps the function from becoming the result.
  await capsule.page.run('void (globalThis.matchMedia = () => ({ matches: true }))');
  const frames = await capsule.run('countFrames');
  await capsule.run('show', { phase: 'listening', audioLevel: 1 });
  await expectLook(pill);
  await capsule.run('show', { phase: 'transcribing' });
  await expectLook(circle);
  await capsule.run('hide');
  await expectLook(nothing);
  // At rest each phase is drawn directly, without asking for an animation frame, so the count
  // stays where it was.
  expect(await capsule.run('countFrames')).toBe(frames);
});
