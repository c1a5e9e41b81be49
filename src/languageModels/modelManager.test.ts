/*
 * Tests ModelManager against a real folder and a small local hub, while the llama server is a pair
 * of mocks. Each test gets a new temporary folder, hub and manager. Fields of the hub are set
 * during a test to break off, hold or refuse a download, and hub.asked shows which requests
 * arrived.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startModelHub } from '../../test/modelHub.ts';
import { ModelManager } from './modelManager.ts';
import type { LlamaServerManager } from './server/llamaServerManager.ts';

const FILE = Buffer.alloc(3_000_000, 'model');
let hub: Awaited<ReturnType<typeof startModelHub>>;
let folder: string;
let models: ModelManager;

const start = vi.fn<LlamaServerManager['start']>();
const inference = vi.fn<LlamaServerManager['inference']>();
/**
 * Ready from the beginning, so a start can be due only to the model id.
 */
const server = { ready: true, isAvailable: () => true, start, inference } as unknown as LlamaServerManager;

beforeEach(async () => {
  // The inner folder doesn't exist yet, so a download has to create it; afterEach removes the
  // temporary folder around it.
  folder = join(mkdtempSync(join(tmpdir(), 'vorlen-models-')), 'models');
  hub = await startModelHub(FILE);
  const model = (id: string, sizeBytes?: number) => ({
    ...{ id, name: id, description: '', descriptionKey: '', size: '', quantization: '' },
    ...{ fileName: `${id}.gguf`, hfRepo: 'makers/models', sizeBytes },
  });
  // Three sizes for the space check: one that is exact, one that is unknown and counts as 0, and
  // one that no disk can hold.
  models = new ModelManager(server, folder, [
    {
      id: 'family',
      name: 'Family',
      baseUrl: hub.address,
      promptTemplate: '',
      models: [model('small', FILE.length), model('other'), model('huge', Number.MAX_SAFE_INTEGER)],
    },
  ]);
});

afterEach(() => {
  hub.close();
  rmSync(join(folder, '..'), { recursive: true });
  vi.clearAllMocks();
});

const list = async () => (await models.getModelsWithStatus()).map(({ id, path }) => [id, path]);

test('a model whose download broke off is there in the end, and isn’t fetched again', async () => {
  hub.breakAt = 2_000_000;
  const onProgress = vi.fn();
  const path = await models.downloadModel('small', onProgress);
  expect(readFileSync(path)).toEqual(FILE);
  expect(onProgress).toHaveBeenLastCalledWith(100, FILE.length, FILE.length);
  expect(hub.asked).toEqual([0, expect.any(Number)]);
  expect(hub.asked[1]).toBeGreaterThan(0);

  // The file is complete now, so the path comes back without a third request.
  expect(await models.downloadModel('small')).toBe(path);
  expect(hub.asked).toHaveLength(2);
  expect(await list()).toEqual([
    ['small', path],
    ['other', null],
    ['huge', null],
  ]);
});

test('a download that was cancelled and started again has its file to itself', async () => {
  hub.holdAt = 2_000_000;
  const arrived = Promise.withResolvers<void>();
  const first = models.downloadModel('small', () => arrived.resolve());
  // Refused although nothing has arrived yet, because the first call enters itself in the
  // manager's map before it waits for anything.
  await expect(models.downloadModel('small')).rejects.toMatchObject({ code: 'DOWNLOAD_IN_PROGRESS' });
  await arrived.promise;
  expect(models.cancelDownload('small')).toBe(true);
  // The entry is still there, but its signal is already aborted, so there is nothing left to
  // cancel.
  expect(models.cancelDownload('small')).toBe(false);

  hub.holdAt = undefined;
  // Takes the place of the cancelled download while that one is still ending, and waits for it
  // before fetching.
  const second = models.downloadModel('small');
  await expect(first).rejects.toMatchObject({
    message: 'Download cancelled by user',
    code: 'DOWNLOAD_CANCELLED',
  });
  // The end of the first has taken away nothing of the second.
  await expect(models.downloadModel('small')).rejects.toMatchObject({ code: 'DOWNLOAD_IN_PROGRESS' });
  expect(readFileSync(await second)).toEqual(FILE);
  // Both began at 0: the second took over nothing from the cancelled one.
  expect(hub.asked).toEqual([0, 0]);
});

test('a cancelled download leaves nothing behind', async () => {
  hub.holdAt = 2_000_000;
  const download = models.downloadModel('small', () => models.cancelDownload('small'));
  await expect(download).rejects.toMatchObject({ code: 'DOWNLOAD_CANCELLED' });
  expect(readdirSync(folder)).toEqual([]);
});

// The status matters for 'small' alone: the unknown id fails at the lookup and 'huge' at the space
// check, both before a request is made.
test.each([
  ['unknown', 200, 'Model unknown not found', { modelId: 'unknown' }],
  ['small', 404, 'Download failed with status 404', { statusCode: 404 }],
  ['huge', 200, /^Not enough disk space. Need ~\d+MB, only \d+MB available.$/, expect.anything()],
])('%s, answered with %i: %s', async (id, status, message, details) => {
  hub.status = status;
  const error = await models.downloadModel(id).catch((reason) => reason);
  expect(error.message).toMatch(message);
  expect(error.details).toEqual(details);
});

test('a file that is too small to be a model goes', async () => {
  hub.close();
  hub = await startModelHub(Buffer.alloc(999_999));
  const provider = { id: 'f', name: 'F', baseUrl: hub.address, promptTemplate: '' };
  // Looked up in the old manager, before it is replaced by one that points to the new hub.
  const { model } = models.findModelById('other') ?? expect.fail();
  models = new ModelManager(server, folder, [{ ...provider, models: [model] }]);
  await expect(models.downloadModel('other')).rejects.toMatchObject({
    code: 'DOWNLOAD_CORRUPTED',
    details: { size: 999_999, minSize: 1_000_000 },
  });
  expect(existsSync(models.pathOf(model))).toBe(false);
});

test('the server is started anew only for another model, and gets what was asked as it is', async () => {
  for (const name of ['small', 'other']) await models.downloadModel(name);
  inference.mockResolvedValue('Yes.');
  // Zeros have to arrive as zeros; the defaults of runInference are for values left out.
  expect(await models.runInference('small', 'Is it?', { temperature: 0, maxTokens: 0 })).toBe('Yes.');
  await models.runInference('small', 'And now?');
  await models.runInference('other', 'And you?');
  // Three questions but two starts, since the second question finds its model already running.
  expect(start.mock.calls.map(([path]) => path)).toEqual([
    join(folder, 'small.gguf'),
    join(folder, 'other.gguf'),
  ]);
  expect(inference.mock.calls[0]).toEqual([
    [
      { role: 'system', content: '' },
      { role: 'user', content: 'Is it?' },
    ],
    { temperature: 0, max_tokens: 0, disableThinking: undefined },
  ]);
});

test('a model that isn’t there leaves the server alone', async () => {
  // Exactly the minimum size, which isPresent doesn't accept because it asks for more than that.
  writeFileSync(await models.downloadModel('small'), Buffer.alloc(1_000_000));
  await expect(models.runInference('small', 'Is it?')).rejects.toMatchObject({
    code: 'MODEL_NOT_DOWNLOADED',
  });
  expect(await models.prewarmServer('small')).toBe(false);
  expect(start).not.toHaveBeenCalled();
});
