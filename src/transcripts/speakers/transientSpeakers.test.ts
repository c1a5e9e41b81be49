/*
 * Tries the matching, adding and merging of voices on vectors of two or three numbers, whose
 * similarities can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { TransientSpeakers } from './transientSpeakers.ts';

const voice = (...values: number[]) => Float32Array.from(values);

test('a voice that is like two others is nobody’s, and with no more to be had the nearest one’s', () => {
  const speakers = new TransientSpeakers();
  speakers.assign(voice(1, 0), 2);
  speakers.assign(voice(0, 1), 2);
  // Its similarity is about 0.71 to both, above the threshold but without any margin between them.
  expect(speakers.findByVoice(voice(1, 1))).toBeUndefined();
  expect(speakers.findByVoice(voice(1, 0.5))?.id).toBe('speaker_0');
  // Both places are taken, so the nearest gets the sample however unlike it is: 0 to speaker_1
  // beats -1 to speaker_0.
  expect(speakers.assign(voice(-0.1, 0), 2)).toMatchObject({ id: 'speaker_1', count: 2 });
});

test('voices that have turned out alike become one, which has the name; a label is never used again', () => {
  const speakers = new TransientSpeakers();
  const first = speakers.assign(voice(1, 0, 0), 8);
  Object.assign(speakers.assign(voice(1, 0.2, 0), 8), { displayName: 'Anna' });
  speakers.assign(voice(1, 0, 0.2), 8);
  speakers.assign(voice(0, 0, 1), 8);
  // Five samples against one show that a name counts for more than being heard often.
  first.count = 5;
  expect(speakers.recluster()).toMatchObject([
    { keep: 'speaker_1', remove: 'speaker_0', displayName: 'Anna' },
    { keep: 'speaker_1', remove: 'speaker_2', displayName: 'Anna' },
  ]);
  expect(Object.keys(speakers.getState())).toEqual(['speaker_1', 'speaker_3']);
  expect(speakers.assign(voice(0, 1, 0), 8).id).toBe('speaker_4');
});
