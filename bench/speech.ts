import { measureRecognition } from './tools/measureRecognition.ts';

const SECONDS = 25;

/** What the recognition of a long clip costs, and how much of it the model's own runs can't do without. */
export default async function speech() {
  const { features, encoder, decoder, rest, whole, floor } = await measureRecognition(SECONDS);
  const ms = (name: string, value: number) => ({ name: `speech, 25 s clip: ${name}`, value, unit: 'ms' });
  return [
    ms('features', features),
    ms('encoder', encoder),
    ms('decoder', decoder),
    ms('the rest (to the worker and back)', rest),
    ms('whole', whole),
    ms('floor: the same model runs, bare', floor),
    { name: 'speech, 25 s clip: whole, part of real time', value: whole / SECONDS / 10, unit: '%' },
  ];
}
