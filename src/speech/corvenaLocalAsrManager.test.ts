/*
 * Drives the engine manager against a fake worker, an event emitter whose `request` answers with a
 * load result, so no model is really loaded. Each test gets a fresh temporary folder, and
 * `createEngine` notes every status event as a triple in `stages`. Downloads go to throwaway HTTP
 * servers on the loopback address, named through VORLEN_MODEL_HUB. Crashes are played by rejecting
 * requests and by emitting `lost`, `restored` and `abandoned` on the worker.
 */
import { EventEmitter, once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../test/temporaryFolder.ts';
import { resourcesFolder } from '../base/folders.ts';
import { CorvenaLocalAsrManager } from './corvenaLocalAsrManager.ts';
import { explainModelFailure } from './modelFiles.ts';
import { type OnnxWorkerClient, WorkerCrashedError } from './onnxWorkerClient.ts';

const FILES = ['encoder.onnx', 'decoder.onnx', 'joint.onnx', 'vocab.txt'].map(
  (name) => `v3_e2e_rnnt_${name}`,
);
/**
 * With no limit from the worker, the manager falls back to its own chunk size.
 */
const LOADED = { ok: true, encoder: 'onnx', maxChunkSamples: null, aneInfo: null };

let folder: string;
let worker: EventEmitter & { request: ReturnType<typeof vi.fn> };
let stages: unknown[][];

beforeEach(() => {
  folder = temporaryFolder();
  // Whatever the method, the answer is the same, so unloading and the warm-up succeed as well.
  worker = Object.assign(new EventEmitter(), { request: vi.fn(async (_method: string) => LOADED as object) });
  stages = [];
});

interface Setting {
  resources?: string;
  isPackaged?: boolean;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  arch?: string;
}

function createEngine({ resources = resourcesFolder, isPackaged = false, ...surroundings }: Setting = {}) {
  // Only the resources folder can be set apart; every other name leads to the temporary folder.
  const getFolder = (name: string) => (name === 'resources' ? resources : folder);
  // The empty environment keeps variables of the machine, such as a hub address, out of the tests
  // unless a setting brings its own.
  const engine = new CorvenaLocalAsrManager(
    { getFolder, isPackaged },
    { worker: worker as unknown as OnnxWorkerClient, env: {}, ...surroundings },
  );
  engine.on('status', ({ healthStatus, modelStage, modelProgress }) =>
    stages.push([healthStatus, modelStage, modelProgress]),
  );
  return engine;
}

/**
 * Each file holds its own name, so a test can tell an untouched file from a downloaded one.
 */
function write(path: string, names = FILES): string {
  for (const name of names) {
    mkdirSync(dirname(join(folder, path, name)), { recursive: true });
    writeFileSync(join(folder, path, name), name);
  }
  return join(folder, path);
}

/**
 * The folder of the first load since the mock was last cleared, or undefined if there was none.
 */
const loadedFrom = () => {
  const load = worker.request.mock.calls.find(([method]) => method === 'corvena.load');
  return load && dirname(load[1].vocabPath);
};

const MODEL_DIR = 'model-cache/corvena/corvena-v3-e2e-rnnt';

test('starts with the model that ships, once, and stops', async () => {
  const engine = createEngine();
  // The two calls share one startup and the third finds the model ready, so each stage shows up
  // once.
  await Promise.all([engine.start(), engine.start()]);
  await engine.start();
  expect(stages).toEqual([
    ['loading', 'checking', 0],
    ['loading', 'loading', 99],
    ['ok', 'ready', 100],
  ]);
  expect(engine.getStatus()).toEqual({
    available: true,
    running: true,
    port: null,
    apiBaseUrl: 'vorlen-local://corvena/v1',
    healthStatus: 'ok',
    healthDetail: null,
    modelName: 'corvena-v3-e2e-rnnt',
    modelStage: 'ready',
    modelProgress: 100,
    modelDownloadedBytes: 892_410_694,
    modelTotalBytes: 892_410_694,
    modelCacheComplete: true,
    encoderRuntime: 'onnx',
    modelFailure: null,
  });

  // This rejection meets the unload request; the stop must reach its final state all the same.
  worker.request.mockRejectedValueOnce(new Error('worker shutting down'));
  await engine.stop();
  expect(stages.at(-1)).toEqual(['stopped', 'stopped', 0]);
  await expect(engine.transcribeAudioBuffer(new Uint8Array(50))).rejects.toThrow(
    'Corvena model not ready (stopped: initializing)',
  );
});

test('prefers the model of earlier versions, then the downloaded one', async () => {
  const downloaded = write(MODEL_DIR);
  const snapshots = 'model-cache/huggingface/hub/models--marvelt--corvena-v3-onnx/snapshots';
  // This snapshot lacks its first file, so the complete downloaded folder is taken instead.
  write(`${snapshots}/broken`, FILES.slice(1));
  await createEngine().start();
  expect(loadedFrom()).toBe(downloaded);

  // Forgets the load of the first engine, which `loadedFrom` would otherwise find again.
  worker.request.mockClear();
  const legacy = write(`${snapshots}/whole`);
  await createEngine().start();
  expect(loadedFrom()).toBe(legacy);
});

test('downloads what is missing of the full model when there is a hub', async () => {
  const asked: unknown[] = [];
  const hub = createServer(({ url }, response) => {
    asked.push(url);
    response.end('from the hub');
  }).listen(0, '127.0.0.1');
  await once(hub, 'listening');
  // The server listens on port 0, which lets the system choose a free port, so the real one has to
  // be looked up.
  const VORLEN_MODEL_HUB = `http://127.0.0.1:${(hub.address() as AddressInfo).port}/`;
  // Two of the four files are there already, so the hub may be asked only for the other two.
  write(MODEL_DIR, FILES.slice(0, 2));

  const engine = createEngine({ env: { VORLEN_MODEL_HUB } });
  expect(engine.getStatus().modelCacheComplete).toBe(false);
  await engine.start();
  hub.close();

  expect(asked).toEqual(FILES.slice(2).map((name) => `/marvelt/corvena-v3-onnx/resolve/main/${name}`));
  // A slow download tells of its progress in between.
  const passed = new Set(stages.map(([, stage]) => stage));
  // The set drops repeats and keeps the order in which the stages first appeared.
  expect([...passed]).toEqual(['checking', 'downloading', 'loading', 'ready']);
  expect(loadedFrom()).toBe(join(folder, MODEL_DIR));
  // Still its own name and not the hub's text: the file was not fetched again.
  expect(readFileSync(join(folder, MODEL_DIR, FILES[0] as string), 'utf8')).toBe(FILES[0]);
});

test('shows a download that goes on after a restart', async () => {
  // Holds back the hub's response, so that the stop falls in the middle of the download.
  const { promise: asked, resolve: ask } = Promise.withResolvers<ServerResponse>();
  const hub = createServer((_request, response) => ask(response)).listen(0, '127.0.0.1');
  await once(hub, 'listening');
  const VORLEN_MODEL_HUB = `http://127.0.0.1:${(hub.address() as AddressInfo).port}/`;
  write(MODEL_DIR, FILES.slice(1));

  const engine = createEngine({ env: { VORLEN_MODEL_HUB } });
  const started = engine.start();
  const response = await asked;
  await engine.stop();
  expect(engine.getStatus().modelStage).toBe('stopped');
  // The startup goes on behind the stop, so the new start joins it and returns the very same
  // promise.
  expect(engine.start()).toBe(started);
  // Sends four of the eight announced bytes; the progress this causes turns the stage from stopped
  // back to downloading.
  response.writeHead(200, { 'content-length': 8 }).write('half');
  await vi.waitFor(() => expect(engine.getStatus().modelStage).toBe('downloading'));
  response.end('half');
  await started;
  hub.close();
  expect(stages.at(-1)).toEqual(['ok', 'ready', 100]);
});

test('stops although a client of its HTTP port stalls', async () => {
  const engine = createEngine({ env: { CORVENA_HTTP_BRIDGE: '1' } });
  await engine.start();
  const client = connect(Number(engine.getStatus().port), '127.0.0.1');
  // Announces a body of nine bytes that never comes. The interim reply to `Expect` shows that the
  // server has taken up the request.
  const headers = 'Host: localhost\r\nContent-Length: 9\r\nExpect: 100-continue\r\n\r\n';
  client.write(`POST /v1/audio/transcriptions HTTP/1.1\r\n${headers}`);
  await once(client, 'data');
  // Listens before the stop begins, as the connection may close while it is under way.
  const closed = once(client, 'close');
  await engine.stop();
  await closed;
});

test('tells why there is no model, and finds it when started again', async () => {
  // This folder doesn't exist yet and no hub is set, so there is nowhere to get a model from.
  const engine = createEngine({ resources: join(folder, 'installed') });
  await engine.start();
  expect(engine.getStatus()).toMatchObject({
    healthStatus: 'error',
    modelStage: 'error',
    modelFailure: 'no-hub',
  });
  expect(engine.getStatus().healthDetail).toContain('VORLEN_MODEL_HUB');

  // The failed start has ended and left nothing behind, so the next one searches the disk again.
  write('installed/corvena-model');
  await engine.start();
  expect(engine.getStatus()).toMatchObject({ healthStatus: 'ok', modelFailure: null });
});

// Of the HTTP errors here, 503 counts as network trouble and 404 doesn't; null means that no
// listed reason fits.
test.each([
  [{ code: 'ENOSPC' }, 'disk-full'],
  [{ code: 'ENOTFOUND' }, 'network'],
  [{ code: 'TLS_ERROR', isTlsError: true }, 'network'],
  [{ isHttpError: true, statusCode: 503 }, 'network'],
  [{ isHttpError: true, statusCode: 404 }, null],
  [{ code: 'EACCES' }, null],
] as const)('a download that ends with %j fails for this reason: %s', (marks, reason) => {
  expect(explainModelFailure(Object.assign(new Error('failed'), marks))).toBe(reason);
});

test('loads the model once more when the worker dies meanwhile, and not for ever', async () => {
  // Loading is the engine's first request, so the crash hits exactly that one.
  worker.request.mockRejectedValueOnce(new WorkerCrashedError());
  const engine = createEngine();
  await engine.start();
  expect(engine.getStatus().healthStatus).toBe('ok');
  await engine.stop();

  // Now every load crashes, so the single repeat fails too and its message ends up in the status.
  worker.request.mockRejectedValue(new WorkerCrashedError());
  await engine.start();
  expect(engine.getStatus()).toMatchObject({ healthStatus: 'error', healthDetail: 'ONNX worker crashed' });
});

test('shows that the model is loaded again after a crash; until then the worker tells why it fails', async () => {
  const engine = createEngine();
  await engine.start();
  const recording = readFileSync(join(resourcesFolder, '../test/fixtures/speech/samples/01.wav'));
  // Stays in place for the transcription below, because `lost` makes the manager send no request
  // of its own.
  worker.request.mockRejectedValueOnce(new Error('worker restarting'));

  worker.emit('lost', 'corvena');
  expect(engine.getStatus()).toMatchObject({
    running: false,
    healthStatus: 'loading',
    modelStage: 'loading',
  });
  await expect(engine.transcribeAudioBuffer(recording)).rejects.toThrow('worker restarting');
  // Events about another model in the same worker must not make this engine look ready.
  worker.emit('lost', 'speaker');
  worker.emit('restored', 'speaker');
  expect(engine.getStatus().healthStatus).toBe('loading');
  worker.emit('restored', 'corvena');
  expect(engine.getStatus()).toMatchObject({ running: true, healthStatus: 'ok', modelStage: 'ready' });

  worker.emit('abandoned', 'corvena', new Error('worker unavailable'));
  expect(engine.getStatus()).toMatchObject({ healthStatus: 'error', healthDetail: 'worker unavailable' });
});

test('asks once more for a dictation when the worker is back, and not for ever', async () => {
  const engine = createEngine();
  await engine.start();
  const recording = readFileSync(join(resourcesFolder, '../test/fixtures/speech/samples/01.wav'));
  worker.request.mockClear();
  // Plays a crash with recovery. The timer lets `restored` come after the rejection, so the engine
  // really has to wait for it.
  const crash = async () => {
    setTimeout(() => worker.emit('restored', 'corvena'));
    worker.emit('lost', 'corvena');
    throw new WorkerCrashedError();
  };

  worker.request.mockImplementationOnce(crash).mockResolvedValueOnce({ text: 'said' });
  expect((await engine.transcribeDictation(recording)).text).toBe('said');

  worker.emit('lost', 'corvena');
  const early = engine.transcribeDictation(recording);
  // The crash and its repeat make two; nothing more is sent while the worker is away.
  expect(worker.request).toHaveBeenCalledTimes(2);
  worker.request.mockResolvedValueOnce({ text: 'said meanwhile' });
  worker.emit('restored', 'corvena');
  expect((await early).text).toBe('said meanwhile');

  worker.request.mockImplementation(crash);
  await expect(engine.transcribeDictation(recording)).rejects.toThrow('ONNX worker crashed');
  // The try and its one repeat bring the count from 3 to 5.
  expect(worker.request).toHaveBeenCalledTimes(5);
});

const APPLE = { platform: 'darwin', arch: 'arm64' } as const;

test('an installed Apple Silicon build without its CoreML encoder never downloads the other one', async () => {
  // With a hub at hand, only the missing encoder can keep the engine from downloading.
  const env = { VORLEN_MODEL_HUB: 'http://127.0.0.1:9' };
  const engine = createEngine({ ...APPLE, env, isPackaged: true, resources: folder });
  await engine.start();
  expect(engine.getStatus()).toMatchObject({
    healthStatus: 'error',
    healthDetail: 'Apple Silicon build is missing its CoreML encoder (corvena-ane/encoder-ane.mlmodelc)',
  });
  expect(existsSync(join(folder, MODEL_DIR))).toBe(false);

  // Once CoreML is switched off, the full model in the default resources folder will do, even for
  // an installed build.
  const without = createEngine({ ...APPLE, env: { CORVENA_DISABLE_ANE: '1' }, isPackaged: true });
  await without.start();
  expect(without.getStatus()).toMatchObject({ healthStatus: 'ok', encoderRuntime: 'onnx' });
});
