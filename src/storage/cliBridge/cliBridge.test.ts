/*
 * Drives the bridge end to end, over real HTTP, against a storage that is opened anew for each
 * test. `start` waits for the bridge's file, and `ask` then takes the port and the token from it
 * at every call, so a test has to start the bridge before it asks anything. Answers are compared
 * as a pair of status and parsed body. What the windows were told is read separately, through
 * `storage.news()`.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openStorage } from '../../../test/storage.ts';

let storage: Awaited<ReturnType<typeof openStorage>>;
let file: string;
beforeEach(async () => {
  storage = await openStorage();
  file = join(storage.userData, '.halvora/cli-bridge.json');
});
afterEach(() => storage.stop());

/**
 * The bridge writes its file only once it listens, so as soon as the file is there, requests can
 * be sent.
 */
async function start() {
  storage.start();
  await vi.waitUntil(() => existsSync(file));
  return JSON.parse(readFileSync(file, 'utf8')) as { version: number; port: number; token: string };
}

/** A script's one line: `'GET /v1/health'`. */
async function ask(line: string, body?: unknown, headers: HeadersInit = {}) {
  const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
  const [method, path] = line.split(' ');
  const response = await fetch(`http://127.0.0.1:${port}${path}`, {
    method,
    body: body === undefined || typeof body === 'string' ? body : JSON.stringify(body),
    headers: { Authorization: `Bearer ${token}`, ...headers },
  });
  const text = await response.text();
  return [response.status, text && JSON.parse(text)];
}
const refused = (status: number, code: string, message: string) => [status, { error: { code, message } }];

test('a program writes, finds, changes and deletes notes, and the windows hear of it', async () => {
  expect(await start()).toMatchObject({ version: 1, token: expect.stringMatching(/^[\da-f]{64}$/) });
  const content = 'Привет, мир! 🎙️ '.repeat(20_000); // many network reads, which cut letters
  const [status, { data: note }] = await ask('POST /v1/notes/create', { title: 'Список', content });
  expect([status, note.title, note.note_type]).toEqual([201, 'Список', 'personal']);
  // Compared outside the matcher, so that a failure reports `false` and not two texts of hundreds
  // of thousands of letters.
  expect(note.content === content).toBe(true);
  expect(await storage.news()).toEqual([['note-added', note]]);

  // The id is read as a number, so a leading zero still finds the note.
  expect(await ask(`GET /v1/notes/0${note.id}`)).toEqual([200, { data: note }]);
  const list = { data: [note], has_more: false, next_cursor: null };
  expect(await ask(`GET /v1/notes/search?q=${encodeURIComponent('спис')}`)).toEqual([200, list]);
  // Empty parameters count as not given, whereas `folder_id=0` reaches the store as the number 0.
  expect(await ask('GET /v1/notes/list?limit=&note_type=&folder_id=0')).toEqual([200, list]);
  // The text `0` isn't empty, so it goes through as a limit of zero and gives an empty list.
  expect(await ask('GET /v1/notes/list?limit=0')).toEqual([200, { ...list, data: [] }]);

  expect(await ask(`PATCH /v1/notes/${note.id}`, { title: 'План' })).toMatchObject([
    200,
    { data: { title: 'План' } },
  ]);
  expect(await ask(`DELETE /v1/notes/${note.id}`)).toEqual([204, '']);
  const missing = refused(404, 'not_found', `Note ${note.id} not found`);
  expect(await ask(`DELETE /v1/notes/${note.id}`)).toEqual(missing);
  expect(await ask(`GET /v1/notes/${note.id}`)).toEqual(missing);
  // `news` gives what came since it was last called, hence no `note-added` here. The second
  // DELETE, which found nothing, told the windows nothing either.
  expect((await storage.news()).map(([channel]) => channel)).toEqual(['note-updated', 'note-deleted']);
});

test('a program reaches folders and dictations', async () => {
  await start();
  expect(await ask('POST /v1/folders/create', { name: 'Work' })).toMatchObject([
    201,
    { data: { name: 'Work' } },
  ]);
  // The store's own error text reaches the caller, with status 500.
  const taken = refused(500, 'internal_error', 'A folder with that name already exists');
  expect(await ask('POST /v1/folders/create', { name: 'Work' })).toEqual(taken);
  const [, { data }] = await ask('GET /v1/folders/list');
  expect(data.map(({ name }: { name: string }) => name)).toEqual(['Personal', 'Meetings', 'Work']);

  const { id } = await storage.page.saveTranscription('Привет');
  await storage.page.saveTranscriptionAudio(id, new Uint8Array(3));
  expect(await ask(`GET /v1/transcriptions/${id}`)).toMatchObject([
    200,
    { data: { text: 'Привет', has_audio: 1 } },
  ]);
  expect(await ask(`DELETE /v1/transcriptions/${id}/audio`)).toEqual([204, '']);
  // Deleting the recording leaves the dictation itself in the list.
  expect(await ask('GET /v1/transcriptions/list')).toMatchObject([200, { data: [{ id, has_audio: 0 }] }]);
  expect(await ask(`DELETE /v1/transcriptions/${id}`)).toEqual([204, '']);
  expect(await ask(`GET /v1/transcriptions/${id}`)).toMatchObject([404, {}]);
});

test('says what is wrong with a request', async () => {
  await start();
  const wrongToken = refused(401, 'unauthorized', 'Unauthorized');
  // The path fits no route, yet the answer is 401: the token is looked at first. The last value
  // has as many letters as a real token but takes more bytes in UTF-8, which `timingSafeEqual`
  // would throw on if it were given the texts and not their digests.
  for (const Authorization of ['', 'Bearer ', `Bearer ${'ä'.repeat(64)}`]) {
    expect(await ask('GET /v1/nothing', undefined, { Authorization })).toEqual(wrongToken);
  }
  const notFound = refused(404, 'not_found', 'Not found');
  // A slash too many, a method that the path doesn't have, a segment too many, and no path at all.
  for (const line of ['GET /v1/notes/list/', 'PUT /v1/notes/1', 'GET /v1/notes/1/2', 'GET /']) {
    expect(await ask(line), line).toEqual(notFound);
  }
  // The empty id gets as far as the id check because the pattern allows it. `%31` is an encoded 1,
  // but the path isn't decoded, so it is no number.
  for (const id of ['', '0', '-3', '2.5', 'abc', '%31']) {
    expect(await ask(`GET /v1/notes/${id}`), id).toEqual(refused(404, 'not_found', 'Invalid note id'));
  }
  const invalid = (message: string) => refused(400, 'validation_error', message);
  expect(await ask('GET /v1/notes/search?q=%20%20')).toEqual(invalid('Search query is required'));
  // A single space is not an empty body: it is parsed, and fails.
  for (const body of ['{', ' ']) {
    expect(await ask('POST /v1/notes/create', body)).toEqual(invalid('Invalid JSON payload'));
  }
  // The quotes count too: 1,048,575 letters and 2 quotes make 1,048,577, one over the limit. With
  // one `x` less it is exactly 1,048,576, which is still taken.
  const tooLong = JSON.stringify('x'.repeat(1024 * 1024 - 1));
  expect(await ask('POST /v1/notes/create', tooLong)).toEqual(invalid('Request body too large'));
  expect(await ask('POST /v1/notes/create', tooLong.replace('x', ''))).toMatchObject([201, {}]);
  // JSON that is no record, and no body at all, both count as an empty record, so the defaults
  // apply.
  for (const body of ['null', '[1]', '']) {
    const untitled = { title: 'Untitled Note', content: '', note_type: 'personal' };
    expect(await ask('POST /v1/notes/create', body)).toMatchObject([201, { data: untitled }]);
  }
  const failed = refused(500, 'internal_error', 'Failed to write note');
  expect(await ask('PATCH /v1/notes/1', { id: 7 })).toEqual(failed);
  expect(await ask('PATCH /v1/notes/99', { title: 'nobody' })).toEqual(failed);
  // `many` becomes NaN, and it is the store that objects to it.
  expect(await ask('GET /v1/notes/list?limit=many')).toEqual(
    refused(500, 'internal_error', 'datatype mismatch'),
  );
});

test('only its person can read where it listens, and only its own file goes with it', async () => {
  mkdirSync(dirname(file));
  writeFileSync(file, '{}');
  // The file starts out readable by others, which shows that the bridge narrows the rights of a
  // file that is already there.
  chmodSync(file, 0o644);
  storage.start();
  // The file exists from the beginning, so only its changed content tells that the bridge is up.
  await vi.waitUntil(() => readFileSync(file, 'utf8') !== '{}');
  expect(statSync(file).mode & 0o777).toBe(0o600);

  const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
  const open = await fetch(`http://127.0.0.1:${port}/v1/health`, {
    headers: { Authorization: `Bearer ${token}` },
  });
  expect(await open.json()).toEqual({ data: { ok: true, version: 1 } }); // its connection stays open
  storage.stop();
  expect(existsSync(file)).toBe(false);
  // Fails only if `stop` also ends the connection kept open above, since `fetch` could otherwise
  // use it again.
  await expect(fetch(`http://127.0.0.1:${port}/v1/health`)).rejects.toThrow();

  await start();
  // The token in the file is no longer the one that this bridge made, so `stop` has to leave the
  // file alone.
  writeFileSync(file, '{"token":"another program’s"}');
  storage.stop();
  expect(existsSync(file)).toBe(true);
});
