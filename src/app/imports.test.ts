/*
 * Holds the imports between the folders of src to the order drawn in the architecture map. Sources
 * are read as text, so type imports and dynamic ones count as well.
 */
import { expect, test } from 'vitest';
import map from '../../docs/architecture.md?raw';

/** From the highest to the lowest. */
const rooms = Array.from(map.matchAll(/^ {2}(\w+)\/ /gm), ([, room]) => room);
const sources = import.meta.glob<string>('/src/**/*.{ts,tsx}', {
  query: '?raw',
  import: 'default',
  eager: true,
});

const roomOf = (path: string) => path.split('/')[2];
/**
 * The top room is 0, so a smaller number is higher: a file at level 3 may import from 3 or 5, not
 * from 2.
 */
const levelOf = (path: string) => rooms.indexOf(roomOf(path));

test('the map shows every room', () => {
  expect(new Set(rooms)).toEqual(new Set(Object.keys(sources).map(roomOf)));
});

test('a room imports only from those that the map shows below it', () => {
  const upward = Object.entries(sources).flatMap(([file, source]) =>
    Array.from(source.matchAll(/(?:from |import |import\()'(\.[^']+)'/g), ([, path = '']) => path)
      .map((path) => new URL(path, `file://${file}`).pathname)
      .filter((imported) => imported.startsWith('/src/') && levelOf(imported) < levelOf(file))
      .map((imported) => `${file} imports ${imported}`),
  );
  expect(upward).toEqual([]);
});
