import { expect, test } from 'vitest';
import { RecordingsUnderWay } from './recordingsUnderWay.ts';

test('gives a new page what the dead one was recording, once', () => {
  const recordings = new RecordingsUnderWay();
  recordings.add('first', new Uint8Array([1, 2]));
  recordings.add('cancelled', new Uint8Array([3, 4]));
  recordings.add('first', new Uint8Array([5, 6]));
  recordings.end('cancelled');
  expect(recordings.takeUnfinished()).toEqual([{ id: 'first', samples: new Uint8Array([1, 2, 5, 6]) }]);

  recordings.add('second', new Uint8Array([7, 8]));
  expect(recordings.takeUnfinished()).toEqual([{ id: 'second', samples: new Uint8Array([7, 8]) }]);
  expect(recordings.takeUnfinished()).toEqual([]);
});
