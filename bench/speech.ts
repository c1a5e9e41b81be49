import { measureRecognition } from './tools/measureRecognition.ts';

const SECONDS = 25;

/** What the recognition of a long clip costs, and how much of it the model's own runs can't do without. */
export default async function speech() {
  const cost = await measureRecognition(SECONDS);
  const figure = (name: string, value: number, unit: string) => ({
    name: `speech, 25 s clip: ${name}`,
    value,
    unit,
  });
  return [
    figure('features', cost('features'), 'ms'),
    figure('encoder', cost('encoder'), 'ms'),
    figure('decoder', cost('decoder'), 'ms'),
    figure('the rest (to the worker and back)', cost('rest'), 'ms'),
    figure('whole', cost('whole'), 'ms'),
    figure('floor: the same model runs, bare', cost('floor'), 'ms'),
    figure('above the floor, part of the whole', 100 * (1 - cost('floor') / cost('whole')), '%'),
    figure('whole, part of real time', cost('whole') / SECONDS / 10, '%'),
  ];
}
