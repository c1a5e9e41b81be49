/*
 * Kills a program with SIGKILL again and again while three writers create notes through its
 * bridge, each time on the same data folder. Every note whose answer arrived is remembered. At the
 * end the folder is opened once more, and those notes must be found by the search and as files, in
 * a database that is still whole.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, test, vi } from 'vitest';
import { openStorage } from '../../../test/storage.ts';

const KILLS = 4;
/**
 * The source of a child process. It isn't run from a file, so the import needs a full address, and
 * the idle timer keeps the process alive.
 */
const openStorageIn = (userData: string) => `
  import { openStorage } from '${import.meta.resolve('../../../test/storage.ts')}';
  (await openStorage('${userData}')).start();
  setInterval(() => {}, 1e6);`;

test('a note that was answered outlives a kill, and is found by the search and among the files', async () => {
  const { userData } = await openStorage();
  const file = join(userData, '.halvora/cli-bridge.json');
  const answered = new Map<number, string>();

  for (let kill = 1; kill <= KILLS; kill++) {
    const program = spawn(process.execPath, ['--input-type=module', '-e', openStorageIn(userData)]);
    await vi.waitUntil(() => existsSync(file), 10_000);
    const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
    // Counted from what is already there, so each round can write: with 30 answered and 12.5
    // drawn, the 43rd answer brings the kill.
    const killAt = answered.size + Math.random() * 50;
    const write = async (writer: number) => {
      // Has no end of its own: `fetch` fails once the program is dead, and `allSettled` accepts
      // that.
      for (let next = 0; ; next++) {
        const title = `заметка${kill}x${writer}x${next}`;
        const request = { method: 'POST', body: JSON.stringify({ title, content: 'текст '.repeat(200) }) };
        const headers = { Authorization: `Bearer ${token}` };
        const answer = await fetch(`http://127.0.0.1:${port}/v1/notes/create`, { ...request, headers });
        answered.set((await answer.json()).data.id, title);
        if (answered.size > killAt) program.kill('SIGKILL');
      }
    };
    await Promise.allSettled([write(1), write(2), write(3), once(program, 'exit')]);
    // A killed program can't remove its file. If it stayed, the next round would read the old port
    // and token.
    rmSync(file);
  }

  const { page } = await openStorage(userData);
  for (const title of answered.values()) {
    expect(await page.searchNotes(title)).toContainEqual(expect.objectContaining({ title }));
  }
  await page.noteFilesSetEnabled(true);
  const files = readdirSync(join(userData, 'notes/Personal'));
  // Other files may be there too: a note can be stored without its answer getting through.
  expect(files).toEqual(expect.arrayContaining([...answered].map(([id, title]) => `${id}-${title}.md`)));
  const database = new DatabaseSync(join(userData, 'transcriptions.db'));
  expect(database.prepare('PRAGMA integrity_check').all()).toEqual([{ integrity_check: 'ok' }]);
  database.close();
});
