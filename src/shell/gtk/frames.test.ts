/*
 * Tests that values survive being encoded to frames and put together again, through frameSplitter
 * in pieces and through decode directly.
 */
import { expect, test } from 'vitest';
import { frames } from './frames.ts';
import { frameSplitter } from './hostConnection.ts';

test('frames come out whole, however the pipe cuts them', () => {
  const values = [1, { text: 'ä€', bytes: new Uint8Array([1, 2, 3]) }, [undefined, new Uint8Array()], ''];
  const stream = Buffer.concat(values.flatMap((value) => frames.encode(value)));
  // The sizes around 8 cut just before, at and after the end of the first head; 1 splits even
  // single characters, and the full length delivers all frames at once.
  for (const size of [1, 7, 8, 9, 50, stream.length]) {
    const received: unknown[] = [];
    const push = frameSplitter((value) => received.push(value));
    for (let start = 0; start < stream.length; start += size) push(stream.subarray(start, start + size));
    expect(received).toEqual(values);
  }
});

test('a record can not pass for something else, nor change its prototype', () => {
  // JSON.parse makes `__proto__` an ordinary member, whereas an object literal would set the
  // prototype.
  const sly = JSON.parse(
    '{ "$bytes": [0, 9], "$record": { "$undefined": true }, "__proto__": { "admin": true } }',
  );
  const copy = frames.decode(Buffer.concat(frames.encode(sly))) as Record<string, unknown>;
  expect(Object.entries(copy)).toEqual(Object.entries(sly));
  expect(copy.admin).toBeUndefined();
});
