/*
 * Downloads a tiny model, questions it, restarts its server and stops it again, all by way of the
 * channels that a page uses. The setup starts the hub, points the catalogue at it and registers
 * the handlers with a fake shell. The tests share one folder and one server and depend on their
 * order: the first fetches the model that the later ones use. Running processes are read from
 * /proc, so this needs Linux.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startModelHub } from '../../test/modelHub.ts';
import { makeTinyModel } from '../../test/tinyModel.ts';
import { EnvironmentManager } from '../base/environmentManager.ts';
import { appFolder } from '../base/folders.ts';
import { IPCHandlers } from '../bridge/ipcHandlers.ts';
import type { WindowOptions } from '../shell/contract.ts';
import { createFakeShell } from '../shell/fake.ts';
import { modelCatalogue } from './common/modelCatalogue.ts';
import { createLanguageModels } from './createLanguageModels.ts';
import { thisMachine } from './server/llamaPrograms.ts';

// The road of a page's requests to the real llama-server and back; only the hub of the models is ours.
const MODEL = 'llama-3.2-1b-instruct-q4_k_m';
/**
 * Never downloaded: a test below writes noise in place of its file.
 */
const OTHER = 'gemma-3-1b-it-q4_k_m';
const folder = mkdtempSync(join(tmpdir(), 'vorlen-language-models-'));
/**
 * The folder is new for each run, so this path in a command line marks a server as one of ours.
 */
const modelsDir = join(folder, '.cache/halvora/models');
const shell = createFakeShell({ folders: { userData: folder } });
const window = shell.windows.create({} as WindowOptions);
let hub: Awaited<ReturnType<typeof startModelHub>>;
/**
 * Stops the server. It is called in a test and again after the last one, so it must bear being
 * repeated.
 */
let end: () => Promise<void>;

const ask = (channel: string, ...args: unknown[]) => shell.ask(window, channel, ...args);
const question = (modelId: string) => ask('process-local-reasoning', 'Does it work?', modelId);

beforeAll(async () => {
  vi.stubEnv('HOME', folder);
  // Set only so that the last test can see it being forgotten.
  vi.stubEnv('CLEANUP_PROVIDER', 'openai');
  // The reply includes a thinking part, which must be gone from the answers expected below.
  hub = await startModelHub(makeTinyModel('<think> Well. </think> Yes, it works.'));
  // Changes the shared catalogue itself, so it has to happen before the first download.
  for (const provider of modelCatalogue.localProviders) provider.baseUrl = hub.address;
  const findProgram = (name: string) => {
    const path = join(appFolder, 'dist/llama', name);
    return existsSync(path) ? path : undefined;
  };
  // Gives each process 20 ports of its own, by its ID: for 1234 the remainder is 234, and 20000 +
  // 20 * 234 makes 24680 to 24699. The highest possible port is 29999.
  const port = 20_000 + 20 * (process.pid % 500); // other tests take those of the application
  const machine = { ...thisMachine, findProgram, ports: [port, port + 19] satisfies [number, number] };
  const room = createLanguageModels(shell, new EnvironmentManager(folder), machine);
  new IPCHandlers(shell).register(room.channels, room.requests);
  end = room.sidecars.llama;
  await window.page.load();
});

afterAll(async () => {
  await end();
  hub.close();
  vi.unstubAllEnvs();
});

test('a model is downloaded over a line that breaks, and answers', async () => {
  expect(await ask('check-local-reasoning-available')).toBe(false);
  expect(await question(MODEL)).toEqual({
    success: false,
    error: `Model ${MODEL} is not downloaded or is corrupted`,
  });

  hub.breakAt = 2_000_000;
  const path = join(modelsDir, 'Llama-3.2-1B-Instruct-Q4_K_M.gguf');
  expect(await ask('model-download', MODEL)).toEqual({ success: true, path });
  // One request that broke off and one that fetched the rest.
  expect(hub.asked).toHaveLength(2);
  // The last event must report the full size on both sides, or the page would show a download that
  // never completes.
  expect(shell.callsTo('page.send').at(-1)).toEqual([
    'model-download-progress',
    { modelId: MODEL, progress: 100, downloadedSize: statSync(path).size, totalSize: statSync(path).size },
  ]);

  expect(await ask('check-local-reasoning-available')).toBe(true);
  expect(await question(MODEL)).toEqual({ success: true, text: 'Yes, it works.' });
  expect(await ask('llama-server-status')).toMatchObject({ running: true, modelPath: path, backend: 'cpu' });
});

test('a model of noise says what is wrong with it, and the next question is answered', async () => {
  // Lying under the expected name, the file passes for a downloaded model, so the failure comes
  // from the server that tries to load it.
  writeFileSync(join(modelsDir, 'google_gemma-3-1b-it-Q4_K_M.gguf'), randomBytes(2_000_000));
  expect(await question(OTHER)).toEqual({
    success: false,
    error: expect.stringMatching(
      /^llama-server process died during startup \(exit code: 1\)\nProcess output: /,
    ),
  });
  // A failed start must leave nothing behind that blocks a model that works.
  expect(await question(MODEL)).toMatchObject({ success: true });
});

test('another build of the server takes over the model, and no server outlives the room', async () => {
  expect(await ask('llama-gpu-reset')).toEqual({ success: true });
  // The reset answers before the new server runs, hence the repeated look at the status.
  await vi.waitFor(
    async () => expect(await ask('llama-server-status')).toMatchObject({ running: true }),
    30_000,
  );
  // Exactly one: the old server must be gone when the new one has taken over.
  expect(servers()).toHaveLength(1);
  await end();
  // Checked without waiting, so the stop may resolve only when the process has really ended.
  expect(servers()).toEqual([]);
});

test('a page that loads makes the server stop and forgets which models were chosen', async () => {
  expect(await ask('llama-server-start', MODEL)).toEqual({ success: true, port: expect.any(Number) });
  await ask('sync-startup-preferences', {});
  expect(process.env.CLEANUP_PROVIDER).toBeUndefined();
  // The stop is not awaited by the request, so the process may live on for a moment after the
  // answer.
  await vi.waitFor(() => expect(servers()).toEqual([]), 30_000);
});

/** The commands of those that run one of our models. */
function servers(): string[] {
  // Entries of /proc with a number for a name are the running processes.
  const commands = readdirSync('/proc')
    .filter((id) => /^\d+$/.test(id))
    .map((id) => {
      try {
        return readFileSync(`/proc/${id}/cmdline`, 'utf8');
      } catch {
        return ''; // it has ended meanwhile
      }
    });
  return commands.filter((command) => command.includes(modelsDir));
}
