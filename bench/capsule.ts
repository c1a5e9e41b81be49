/*
 * Measures what a capsule costs and how soon it appears, judged by the desktop's pixels and the
 * processor time of its processes. Each round shows the capsule over a white page, waits for a
 * pixel to change, measures the two visible states and then the hidden one. The hidden state is
 * the baseline that is taken off the processor time of the others. The page must be white before
 * the first round, or the capsule would count as shown too early.
 */
import { setTimeout } from 'node:timers/promises';
import { openCapsules } from '../test/capsule/openCapsules.ts';
import { median } from './tools/median.ts';
import { processorTimeOf } from './tools/processes.ts';

const RUNS = 7;
const SECONDS = 2;
const PLACE = { x: 20, y: 20 };

/** What a visible capsule costs, how smoothly it moves, and how soon it is there. */
export default async function capsule() {
  const stage = await openCapsules({ width: 400, height: 300 });
  const { run } = await stage.open(PLACE.x, PLACE.y, '#ffffff');

  /** Where the wave and the dots are. */
  const look = () => [40, 50, 60, 70].map((y) => stage.desktop.pixel(PLACE.x + 84, PLACE.y + y)).join();
  const isShown = () => stage.desktop.pixel(PLACE.x + 84, PLACE.y + 34) !== '#ffffff';

  /** A second's processor time in milliseconds, of all processes of this desktop, and its pictures. */
  const measure = async () => {
    const before = processorTimeOf(stage.processes(''));
    const end = performance.now() + SECONDS * 1000;
    let pictures = 0;
    // The pause stands in the loop's update, so `continue` passes through it too. Changes that
    // fall between two looks count as one picture.
    for (let last = look(); performance.now() < end; await setTimeout(2)) {
      if (look() === last) continue;
      last = look();
      pictures++;
    }
    const processor = processorTimeOf(stage.processes('')) - before;
    // Both are brought to one second: 90 pictures in 2 seconds give 45.
    return { processor: processor / SECONDS, pictures: pictures / SECONDS };
  };
  while (isShown()) await setTimeout(10); // the white page isn't there yet

  const states = { nothing: [], listening: [], thinking: [] } as Record<
    string,
    { processor: number; pictures: number }[]
  >;
  const note = async (state: string) => {
    await setTimeout(500);
    states[state]?.push(await measure());
  };
  const delays: number[] = [];
  let idleFrames = 0;
  // Rounds 0 to 7 make eight; the first delay is reported apart, which leaves seven for the
  // median.
  for (let time = 0; time <= RUNS; time++) {
    const start = performance.now();
    await run('show', { phase: 'listening', audioLevel: 0.3 });
    while (!isShown()) await setTimeout(1);
    delays.push(performance.now() - start);
    await note('listening');
    await run('show', { phase: 'transcribing' });
    await note('thinking');
    await run('hide');
    await setTimeout(500);
    // The count spans all of `note`, its half second of settling included: about 2.5 s a round.
    const frames = await run('countFrames');
    await note('nothing');
    idleFrames += (await run('countFrames')) - frames;
  }
  await stage.close();

  const typical = (state: string, what: 'processor' | 'pictures') =>
    median((states[state] ?? []).map((measured) => measured[what]));
  const [firstDelay = 0, ...laterDelays] = delays;
  return [
    ...['listening', 'thinking'].flatMap((state) => [
      {
        name: `capsule ${state}: processor time a second`,
        value: typical(state, 'processor') - typical('nothing', 'processor'),
        unit: 'ms',
        note: 'of all processes; without a graphics card the processor draws',
      },
      { name: `capsule ${state}: pictures a second`, value: typical(state, 'pictures'), unit: '' },
    ]),
    { name: 'frames drawn while no capsule is shown', value: idleFrames, unit: '' },
    {
      name: 'capsule asked for to capsule seen',
      value: median(laterDelays),
      unit: 'ms',
      note: `${Math.round(firstDelay)} ms when its shaders aren't compiled yet`,
    },
  ];
}
