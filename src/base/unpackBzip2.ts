import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import unbzip2 from 'unbzip2-stream';

// A program of its own: each block takes a third of a second, in which the application could do nothing else.
const [archive = '', destination = ''] = process.argv.slice(2);
try {
  await pipeline(createReadStream(archive), unbzip2(), createWriteStream(destination));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
