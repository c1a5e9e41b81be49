/*
 * Runs the manager against real processes: shell scripts that log each launch and then become the
 * true server, a stub, or something that fails. Each test gets its own temporary folder with
 * programs, models, launch log and pid file, and the assertions compare the manager's answers with
 * what those files and the system say. Signals and partly faked clocks bring about crashes, hangs
 * and long waits. The last two tables need no process and check only how programs and environments
 * are chosen. Reading `/proc` ties parts of this to Linux.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { makeTinyModel } from '../../../test/tinyModel.ts';
import { appFolder } from '../../base/folders.ts';
import { isProcessAlive } from '../../base/processUtils.ts';
import { SidecarPidFile } from '../../base/sidecarPidFile.ts';
import { reapStaleSidecars } from '../../base/sidecarReaper.ts';
import { environmentFor } from './llamaProcess.ts';
import { findServerPrograms, type Machine, thisMachine } from './llamaPrograms.ts';
import { LlamaServerManager } from './llamaServerManager.ts';

/**
 * `exec` puts the server in the shell's place under the same pid, so the signals that tests send
 * to `pid()` hit the server itself.
 */
const REAL_SERVER = `exec ${appFolder}/dist/llama/llama-server "$@"`;
const QUESTION = [{ role: 'user' as const, content: 'Well?' }];
/** It thinks about that for seconds. */
const LONG_QUESTION = [{ role: 'user' as const, content: 'hi '.repeat(6000) }];

let folder: string;
let manager: LlamaServerManager;
let model: string;

/** The build that ships, or the one for graphics cards; each start leaves a line in `starts`. */
function install(build: 'cpu' | 'vulkan', script: string): void {
  // `$*` joins the arguments into one line, so the number of lines in `starts` is the number of
  // launches.
  const lines = ['#!/bin/sh', `echo "${build} $*" >> ${folder}/starts`, script];
  writeFileSync(programs[build], lines.join('\n'), { mode: 0o755 });
}
let programs: Record<'cpu' | 'vulkan', string>;
const starts = () => readFileSync(join(folder, 'starts'), 'utf8').trim().split('\n');
/**
 * Throws when the file is gone, so a test has to read the number before it stops the server.
 */
const pid = () => Number(readFileSync(join(folder, 'sidecar-pids/llama.pid'), 'utf8'));
/**
 * `starts` would throw before the first launch, hence the look at the file first.
 */
const arrived = (build: string) =>
  vi.waitUntil(() => existsSync(join(folder, 'starts')) && starts().at(-1)?.startsWith(build));

/** What the running server says of itself. */
async function slots(): Promise<{ n_ctx: number; is_processing: boolean }[]> {
  // The key is random for each run and private to `LlamaProcess`, so it is read from the server's
  // own environment, where entries end with a null character.
  const [, key] = /LLAMA_API_KEY=([^\0]+)/.exec(readFileSync(`/proc/${pid()}/environ`, 'utf8')) ?? [];
  const headers = { authorization: `Bearer ${key}` };
  const answer = await fetch(`http://127.0.0.1:${manager.port}/slots`, { headers });
  return answer.json() as ReturnType<typeof slots>;
}

function makeModel(name: string, sentence: string): string {
  const path = join(folder, `${name}.gguf`);
  writeFileSync(path, makeTinyModel(sentence));
  return path;
}

const managerOn = (machine: Partial<Machine>) =>
  new LlamaServerManager(folder, {
    ...thisMachine,
    // Answers to the plain name only, which the search for a CPU build tries last. It reads
    // `programs` at the time of the call, because `beforeEach` replaces that object.
    findProgram: (name) => (name === 'llama-server' ? programs.cpu : undefined),
    ports: [port, port + 20],
    ...machine,
  });

/** Other tests start servers too. */
async function findFreePort(): Promise<number> {
  // Port 0 lets the system choose. The number is free again once this server has closed, and the
  // manager gets twenty more above it in case somebody else takes it.
  const server = createServer().listen(0);
  const { port } = server.address() as AddressInfo;
  await new Promise((closed) => server.close(closed));
  return port;
}
const port = await findFreePort();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'vorlen-llama-'));
  mkdirSync(join(folder, 'bin'));
  programs = { cpu: join(folder, 'llama-server'), vulkan: join(folder, 'bin/llama-server-vulkan') };
  install('cpu', REAL_SERVER);
  model = makeModel('first', 'Hello from here.');
  manager = managerOn({});
});

afterEach(async () => {
  // Real clocks come first, or a wait inside `stop` could depend on a timer that no longer moves.
  // The folder goes last because the pid file lies in it.
  vi.useRealTimers();
  await manager.stop();
  rmSync(folder, { recursive: true });
});

test('of many starts at once the last one holds, and no file is loaded twice in a row', async () => {
  const second = makeModel('second', 'And from there.');
  // The pid is read as soon as the first start is done, while the file still holds it. Read after
  // the third start it would be the number of the second model's server.
  const first = manager.start(model).then(pid);
  await Promise.all([first, manager.start(model), manager.start(second, { threads: 2 })]);
  // Three starts, two launches: the repeated one for the first model adds no line.
  expect(starts()).toEqual([
    expect.stringMatching(`^cpu --model ${model} --host 127.0.0.1 --port \\d+ --threads 4 --jinja$`),
    expect.stringMatching(`^cpu --model ${second} --host 127.0.0.1 --port \\d+ --threads 2 --jinja$`),
  ]);
  expect(isProcessAlive(await first)).toBe(false);
  expect(await manager.inference(QUESTION)).toBe('And from there.');
  expect(manager.getStatus()).toEqual({
    available: true,
    running: true,
    port: expect.any(Number),
    modelPath: second,
    modelName: 'second',
    backend: 'cpu',
    gpuAccelerated: false,
  });

  const last = pid();
  await manager.stop();
  expect(isProcessAlive(last)).toBe(false);
  expect(existsSync(join(folder, 'sidecar-pids/llama.pid'))).toBe(false);
  expect(manager.getStatus()).toMatchObject({ running: false, port: null, modelName: null, backend: null });
});

test('a server leaves memory to others, and websites in the browser without an answer', async () => {
  await manager.start(model);
  // The limit is 2048 tokens for each GiB of memory, rounded up, and 32,768 at most: 7.6 GiB
  // counts as 8 and gives 16,384, and from 16 GiB on the maximum holds.
  expect((await slots())[0]?.n_ctx).toBeLessThanOrEqual(32_768);
  const address = `http://127.0.0.1:${manager.port}/v1/chat/completions`;
  // The path is the one `inference` uses, but no key is sent.
  const answer = await fetch(address, { method: 'POST', body: JSON.stringify({ messages: QUESTION }) });
  expect(answer.status).toBe(401);
});

describe('in the middle of an answer', () => {
  const isComputing = async () => (await slots()).some((slot) => slot.is_processing);

  test('a killed server fails the question, and the next one finds a new server', async () => {
    await manager.start(model);
    // The expectation is attached before the kill, so the rejection has a handler by the time it
    // comes.
    const answer = expect(manager.inference(LONG_QUESTION)).rejects.toThrow('llama-server request failed: ');
    await vi.waitUntil(isComputing);
    process.kill(pid(), 'SIGKILL');
    await answer;
    // The failed question checked the server's health before it was rejected, so `ready` is
    // already false here.
    await expect(manager.inference(QUESTION)).rejects.toThrow('llama-server is not running');
    expect(manager.getStatus()).toMatchObject({
      running: false,
      port: expect.any(Number),
      modelName: 'first',
    });
    await manager.start(model);
    expect(await manager.inference(QUESTION)).toBe('Hello from here.');
  });

  test('a stop fails it at once, and nothing goes on computing', async () => {
    await manager.start(model);
    const server = pid();
    const answer = expect(manager.inference(LONG_QUESTION)).rejects.toThrow('llama-server request failed: ');
    await vi.waitUntil(isComputing);
    const stopped = manager.stop();
    await answer;
    // The question has failed while the program still lives: `end` aborts open requests first and
    // waits for the process afterwards. A question that failed only through the closed connection
    // would come too late for this line.
    expect(isProcessAlive(server)).toBe(true);
    await stopped;
    expect(isProcessAlive(server)).toBe(false);
  });
});

describe('a start that fails says why, and the next one works', () => {
  // The third script kills its own shell before it prints a complaint, so the message ends with
  // the advice on memory. The second one allows about 59 MiB of address space, and its pattern
  // leaves open whether an exit code or a signal follows.
  test.each([
    [
      'a file of noise',
      REAL_SERVER,
      /^llama-server process died during startup \(exit code: 1\)\nProcess output: /,
    ],
    ['too little memory', `ulimit -v 60000; ${REAL_SERVER}`, /^llama-server process died during startup \(/],
    [
      'a kill by the system',
      'kill -9 $$',
      / \(signal: SIGKILL\) — the process was killed by the OS, .* size\.$/,
    ],
  ])('%s', async (what, script, error) => {
    const path = join(folder, 'other.gguf');
    // Only the first case gets a broken model. The others get a valid one, so that the script
    // alone is to blame.
    writeFileSync(path, what.includes('noise') ? Buffer.alloc(2_000_000, 'noise') : makeTinyModel());
    install('cpu', script);
    await expect(manager.start(path)).rejects.toThrow(error);
    install('cpu', REAL_SERVER);
    await manager.start(model);
    expect(await manager.inference(QUESTION)).toBe('Hello from here.');
  });

  test('no port is free', async () => {
    const other = createServer().listen(port);
    // With a range of one port, the occupied one leaves no alternative. The same manager has to
    // succeed once the port is free.
    manager = managerOn({ ports: [port, port] });
    await expect(manager.start(model)).rejects.toThrow(`No available ports in range ${port}-${port}`);
    await new Promise((closed) => other.close(closed));
    await manager.start(model);
    expect(manager.port).toBe(port);
  });

  test('no program, no model, no start', async () => {
    const gone = join(folder, 'gone.gguf');
    await expect(manager.start(gone)).rejects.toThrow(`Model file not found: ${gone}`);
    const without = managerOn({ findProgram: () => undefined });
    expect(without.getStatus().available).toBe(false);
    await expect(without.start(model)).rejects.toThrow('llama-server binary not found');
    // `findProgram` still returns the path of the deleted file, so the failure comes from
    // launching it and not from the search.
    rmSync(programs.cpu);
    await expect(manager.start(model)).rejects.toThrow('Failed to spawn llama-server: ');
  });

  test('it never gets ready', async () => {
    install('cpu', 'exec sleep 600');
    // Only the clock that measures the startup time is faked. The pauses between polls stay real,
    // so the next poll after the jump sees that 60 seconds have passed.
    vi.useFakeTimers({ toFake: ['performance'] });
    const start = manager.start(model);
    // Keeps the rejection from counting as unhandled if it comes before the expectation below is
    // attached.
    start.catch(() => {});
    // The launch must have happened before the clock jumps, or the jump would fall before the
    // start of the measurement and not count.
    await arrived('cpu');
    const server = pid();
    vi.advanceTimersByTime(60_000);
    await expect(start).rejects.toThrow('llama-server failed to start within 60000ms');
    expect(isProcessAlive(server)).toBe(false);
  });
});

/**
 * Runs in a Node process of its own and kills itself once the server answers, so no cleanup can
 * run. The first two entries of `process.argv` are Node and the script, hence the two gaps.
 */
const APPLICATION = `
  import { LlamaServerManager } from '${import.meta.dirname}/llamaServerManager.ts';
  const [, , folder, model, program, port] = process.argv;
  const machine = { platform: 'linux', env: process.env, findProgram: () => program, ports: [+port, +port + 20] };
  await new LlamaServerManager(folder, machine).start(model);
  process.kill(process.pid, 'SIGKILL');
`;

test('a server whose application was killed ends with the next start of the application', async () => {
  writeFileSync(join(folder, 'application.mjs'), APPLICATION);
  const args = [join(folder, 'application.mjs'), folder, model, programs.cpu, `${port}`];
  const [, signal] = await once(spawn(process.execPath, args, { stdio: 'ignore' }), 'exit');
  // A start that failed would end the script with an exit code instead, so the signal also proves
  // that the server was up.
  expect(signal).toBe('SIGKILL');
  const server = pid();
  expect(isProcessAlive(server)).toBe(true);
  reapStaleSidecars(new SidecarPidFile(folder));
  await vi.waitUntil(() => !isProcessAlive(server), 10_000);
});

describe('a build for graphics cards', () => {
  test('is tried first, and the one that ships takes over', async () => {
    install('vulkan', 'echo no card >&2; exit 3');
    await manager.start(model);
    // The layers for the card are requested from the `vulkan` build only; the fallback starts
    // without that argument.
    expect(starts()).toEqual([
      expect.stringMatching(/^vulkan .* --jinja --n-gpu-layers 99$/),
      expect.stringMatching(/^cpu .* --jinja$/),
    ]);
    expect(manager.getStatus()).toMatchObject({ backend: 'cpu', gpuAccelerated: false });

    // A start with the model that is already loaded launches nothing, so the new build gets its
    // turn only after a stop.
    await manager.stop();
    install('vulkan', REAL_SERVER);
    await manager.start(model);
    expect(manager.getStatus()).toMatchObject({ backend: 'vulkan', gpuAccelerated: true });
  });

  test('alone is not enough where it fails', async () => {
    install('vulkan', 'exit 3');
    manager = managerOn({ findProgram: () => undefined });
    await expect(manager.start(model)).rejects.toThrow('No CPU llama-server binary available');
  });

  test('that is stopped while it starts has no successor, nor have those that waited', async () => {
    install('vulkan', 'exec sleep 600');
    const outcomes = Promise.allSettled([manager.start(model), manager.start(model)]);
    await arrived('vulkan');
    await manager.stop();
    for (const { status, reason } of (await outcomes) as PromiseRejectedResult[]) {
      // The message has neither exit code nor signal, because the start gives up on the abort,
      // before the process has ended.
      expect([status, reason?.message]).toEqual(['rejected', 'llama-server process died during startup']);
    }
    // Neither the CPU build nor the second start launched anything after the stop.
    expect(starts()).toHaveLength(1);
    expect(existsSync(join(folder, 'sidecar-pids/llama.pid'))).toBe(false);
  });
});

test('a server that rests for five minutes gives its memory back', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await manager.start(model);
  // The question begins the five minutes anew: 598 seconds after the start the server is still
  // ready, and one second later, 300 after the question, it isn't.
  vi.advanceTimersByTime(299_000);
  await manager.inference(QUESTION);
  vi.advanceTimersByTime(299_000);
  expect(manager.ready).toBe(true);
  vi.advanceTimersByTime(1000);
  expect(manager.ready).toBe(false);
  // `ready` drops at once, but the port is given up only when the program has ended.
  await vi.waitUntil(() => manager.port === null);
});

test('a server that hangs is replaced at the next start', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  await manager.start(model);
  const hung = pid();
  // A stopped process keeps its port open but says nothing, so health checks run into their time
  // limit instead of being refused.
  process.kill(hung, 'SIGSTOP');
  // The state follows the name in parentheses, and `T` means stopped. Moving the clock earlier
  // could let a check still be answered.
  await vi.waitUntil(() => readFileSync(`/proc/${hung}/stat`, 'utf8').includes(') T '), 10_000);
  // Three checks at intervals of 5 seconds, as many failures as it takes to give a server up. They
  // overlap, and each adds one when its own limit of 2 seconds has passed.
  vi.advanceTimersByTime(15_000);
  vi.useRealTimers();
  await vi.waitUntil(() => !manager.ready, 30_000);
  process.kill(hung, 'SIGCONT'); // or it would take five seconds more to end
  await manager.start(model);
  expect(pid()).not.toBe(hung);
  expect(await manager.inference(QUESTION)).toBe('Hello from here.');
});

describe('an answer', () => {
  /** Answers with the status and the body that it is asked for; `$` in it is the request. */
  const PARROT = `
    require('node:http').createServer(async (request, response) => {
      if (request.url === '/health') return response.end();
      const asked = Buffer.concat(await request.toArray()).toString();
      const [status, body] = JSON.parse(JSON.parse(asked).messages[0].content);
      response.writeHead(status).end(body.replace('$', () => JSON.stringify(asked)));
    }).listen(process.argv[process.argv.indexOf('--port') + 1]);`;

  const says = (message: string) => `{"choices":[{"message":${message}}]}`;

  test('is the text, or what the model thought, or what went wrong', async () => {
    writeFileSync(join(folder, 'parrot.cjs'), PARROT);
    install('cpu', `exec ${process.execPath} ${folder}/parrot.cjs "$@"`);
    await manager.start(model);
    // The question carries the reply that is wanted, as a status and a body, and the stub sends
    // exactly that back.
    const ask = (status: number, body: string, options = {}) =>
      manager.inference([{ role: 'user', content: JSON.stringify([status, body]) }], options);

    // The text wins over the thought and loses its outer spaces. Empty text gives way to the
    // thought, and with neither the reply is an empty string.
    expect(await ask(200, says('{"content":" Да. \\n","reasoning_content":"Hm"}'))).toBe('Да.');
    expect(await ask(200, says('{"content":"","reasoning_content":"Hm"}'))).toBe('Hm');
    expect(await ask(200, says('{"content":null}'))).toBe('');
    await expect(ask(500, 'Ouch')).rejects.toThrow('llama-server returned status 500: Ouch');
    await expect(ask(200, 'Ouch')).rejects.toThrow('Failed to parse llama-server response: ');

    // The stub puts the request here as a quoted JSON string, so `inference` returns the request
    // as text and the test can parse it.
    const echo = says('{"content":$}');
    expect(JSON.parse(await ask(200, echo))).toEqual({
      messages: [{ role: 'user', content: JSON.stringify([200, echo]) }],
      temperature: 0.7,
      max_tokens: 512,
      stream: false,
      chat_template_kwargs: { enable_thinking: false },
    });
    // A temperature of 0 must arrive as 0 and not be mistaken for one left out.
    const options = { temperature: 0, max_tokens: 9, disableThinking: false };
    const sent = JSON.parse(await ask(200, echo, options));
    expect(sent).toMatchObject({ temperature: 0, max_tokens: 9 });
    expect(sent).not.toHaveProperty('chat_template_kwargs');
  });
});

test.each([
  ['darwin', 'arm64', ['llama-server', 'llama-server-darwin-arm64'], { metal: 'llama-server-darwin-arm64' }],
  ['darwin', 'x64', ['llama-server'], { metal: 'llama-server' }],
  ['win32', 'x64', ['llama-server-win32-x64.exe', 'llama-server.exe'], { cpu: 'llama-server-win32-x64.exe' }],
  [
    'linux',
    'x64',
    ['llama-server-linux-x64', 'llama-server-linux-x64-cpu'],
    { cpu: 'llama-server-linux-x64-cpu' },
  ],
  ['linux', 'arm64', [], {}],
] as const)('on %s %s the program is found among %j', (platform, arch, shipped, found) => {
  const findProgram = (name: string) => shipped.find((program) => program === name);
  // `toEqual` ignores properties that are undefined, so a build that wasn't found needs no entry
  // in the table.
  expect(findServerPrograms(folder, { ...thisMachine, platform, arch, findProgram })).toEqual(found);
});

test.each([
  ['linux', { LD_LIBRARY_PATH: '/usr/lib' }, { LD_LIBRARY_PATH: '/app/bin:/usr/lib' }],
  ['darwin', { INTELLIGENCE_GPU_INDEX: '' }, { DYLD_LIBRARY_PATH: '/app/bin' }],
  [
    'win32',
    { PATH: 'C:\\', INTELLIGENCE_GPU_INDEX: '1' },
    { PATH: '/app/bin;C:\\', CUDA_VISIBLE_DEVICES: '1' },
  ],
] as const)('on %s it finds its libraries and the chosen card', (platform, env, added) => {
  const machine = { ...thisMachine, platform, env };
  // For `vulkan` no context size is set, and an exact comparison would reveal one. The empty card
  // index of the second row stays as it is and adds no `CUDA_VISIBLE_DEVICES`.
  expect(environmentFor('/app/bin/llama-server', 'vulkan', machine)).toEqual({
    ...{ ...env, ...added },
    LLAMA_ARG_CACHE_RAM: '0',
  });
});
