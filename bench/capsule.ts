import { readFileSync } from 'node:fs';
import { setTimeout } from 'node:timers/promises';
import { openCapsules } from '../test/capsule/openCapsules.ts';

const RUNS = 7;
const SECONDS = 2;
const PLACE = { x: 20, y: 20 };

/** What a visible capsule costs, and how soon it is there. */
export default async function capsule() {
  const stage = await openCapsules({ width: 400, height: 300 });
  const { run } = await stage.open(PLACE.x, PLACE.y, '#ffffff');

  /** Milliseconds of processor time a second, of all processes of this desktop. */
  const measure = async () => {
    const before = processorTime(stage.processes(''));
    await setTimeout(SECONDS * 1000);
    return (processorTime(stage.processes('')) - before) / SECONDS;
  };
  const isShown = () => stage.desktop.pixel(PLACE.x + 84, PLACE.y + 34) !== '#ffffff';
  while (isShown()) await setTimeout(10); // the white page isn't there yet

  const costs: Record<'nothing' | 'listening' | 'thinking', number[]> = {
    nothing: [],
    listening: [],
    thinking: [],
  };
  const delays: number[] = [];
  let idleFrames = 0;
  for (let time = 0; time <= RUNS; time++) {
    const start = performance.now();
    await run('show', { phase: 'listening', audioLevel: 0.3 });
    while (!isShown()) await setTimeout(1);
    delays.push(performance.now() - start);
    await setTimeout(500);
    costs.listening.push(await measure());
    await run('show', { phase: 'transcribing' });
    await setTimeout(500);
    costs.thinking.push(await measure());
    await run('hide');
    await setTimeout(500);
    const frames = await run('countFrames');
    costs.nothing.push(await measure());
    idleFrames += (await run('countFrames')) - frames;
  }
  await stage.close();

  const [firstDelay = 0, ...laterDelays] = delays;
  const rest = median(costs.nothing);
  const note = 'of all processes; without a graphics card the processor draws';
  return [
    {
      name: 'capsule listening: processor time a second',
      value: median(costs.listening) - rest,
      unit: 'ms',
      note,
    },
    {
      name: 'capsule thinking: processor time a second',
      value: median(costs.thinking) - rest,
      unit: 'ms',
      note,
    },
    { name: 'frames drawn while no capsule is shown', value: idleFrames, unit: '' },
    {
      name: 'capsule asked for to capsule seen',
      value: median(laterDelays),
      unit: 'ms',
      note: `${Math.round(firstDelay)} ms when its shaders aren't compiled yet`,
    },
  ];
}

function processorTime(processes: number[]): number {
  const ticks = processes.map((id) => {
    try {
      const fields = readFileSync(`/proc/${id}/stat`, 'utf8').replace(/.*\) /, '').split(' ');
      return Number(fields[11]) + Number(fields[12]);
    } catch {
      return 0; // it has ended meanwhile
    }
  });
  return ticks.reduce((sum, ticks) => sum + ticks, 0) * 10;
}

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] ?? 0;
