/*
 * Checks dictation from end to end: recordings are played into a microphone, the page records
 * them, the local engine recognises them and the text comes back to be pasted. The answers table
 * plays the main process, and its handlers note what the page reports in pasted, outcomes, notices
 * and isRecording. The tests poll these notes, since the page works at its own pace. The shell and
 * the engine are started once for all tests, while the page is loaded anew before each. As dictate
 * resets the shared notes, only one dictation can run at a time.
 */
import { execFileSync } from 'node:child_process';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { build } from 'vite';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { bridgeTable } from '../../../test/bridge.ts';
import { openTestShell, type TestShell } from '../../../test/shell.ts';
import { lettersWrong, recordings } from '../../../test/vorlen.ts';
import { resourcesFolder } from '../../base/folders.ts';
import { pageScript } from '../../bridge/pageScript.ts';
import type { ShellWindow } from '../../shell/contract.ts';
import type { LocalTranscriptionRequest } from '../../speech/common/speechChannels.ts';
import { CorvenaLocalAsrManager } from '../../speech/corvenaLocalAsrManager.ts';
import { OnnxWorkerClient } from '../../speech/onnxWorkerClient.ts';
import { windowConfig } from '../../windows/windowConfig.ts';

/** The overlay's page as it runs, with a real microphone and the real engine; only pasting is left out. */

let stage: TestShell;
let overlay: ShellWindow;
const worker = new OnnxWorkerClient();
let engine: CorvenaLocalAsrManager;
let recording: Uint8Array;
let pasted: string[] = [];
/** The `outcome` of each dictation, or what kept it from starting. */
let outcomes: unknown[] = [];
let notices: string[] = [];
let ready = Promise.withResolvers<void>();
let isRecording = false;

const answers: Record<string, (...args: never[]) => unknown> = {
  'get-corvena-sidecar-status': () => engine.getStatus(),
  'transcribe-local-corvena': async ({ audio }: LocalTranscriptionRequest) => {
    // Kept so that a test can have the same audio recognised again as a whole.
    recording = audio;
    const { text } = await engine.transcribeDictation(audio);
    return { success: true, text };
  },
  'recorded-samples': (id: string, samples: Uint8Array) => engine.recordings.add(id, samples),
  'recording-over': (id: string) => engine.recordings.end(id),
  'take-unfinished-recordings': () => [],
  'register-cancel-hotkey': () => {
    // The page asks for this key once it records, which is the sign that dictate waits for before
    // anything is said.
    isRecording = true;
  },
  'unregister-cancel-hotkey': () => {
    isRecording = false;
    ready.resolve(); // the first thing that a page does once it hears the hotkey
  },
  'paste-text': (text: string) => {
    pasted.push(text);
    return { inserted: true };
  },
  'show-notice': (title: string) => {
    notices.push(title);
  },
  'telemetry-capture': (name: string, properties: Record<string, unknown>) => {
    // Either event adds one entry, so a dictation that could not start ends the wait in dictate
    // too.
    if (name === 'dictation_finished') outcomes.push(properties.outcome);
    if (properties.error_area === 'microphone') outcomes.push(properties.error_code);
  },
};

beforeAll(async () => {
  stage = await openTestShell({}, { isStill: true });
  await build({ logLevel: 'error', build: { outDir: stage.folder } });
  const getFolder = (name: string) => (name === 'resources' ? resourcesFolder : stage.folder);
  engine = new CorvenaLocalAsrManager({ getFolder, isPackaged: false }, { worker, env: {} });
  await engine.start();
  stage.shell.channels.setPageScript(pageScript(bridgeTable));
  // A channel without an entry answers undefined instead of failing.
  stage.shell.channels.serve(({ channel, args }) => answers[channel]?.(...(args as never[])));
  overlay = stage.shell.windows.create(windowConfig('linux', {}).MAIN_WINDOW_CONFIG);
});
beforeEach(async () => {
  // A settled promise can't be waited for again, so a new one has to be in place before the page
  // loads and reports.
  ready = Promise.withResolvers();
  await overlay.page.load();
  await ready.promise;
});
afterAll(async () => {
  // If the setup failed halfway, stage or engine may not be there yet.
  await stage?.close();
  await engine?.stop();
  await worker.stop();
});

/** One dictation during which something is heard, if there is a microphone; gives what became of it. */
async function dictate(hear: () => Promise<unknown>) {
  [pasted, outcomes, notices, isRecording] = [[], [], [], false];
  overlay.page.send('start-dictation');
  // Without a microphone no recording begins and an outcome comes at once; then there is nothing
  // to hear, and the wait must still end.
  await expect.poll(() => isRecording || outcomes.length > 0).toBe(true);
  if (isRecording) await hear();
  overlay.page.send('stop-dictation');
  // The outcome may already be there before the stop is sent, as when the microphone goes away in
  // the middle.
  await expect.poll(() => outcomes).toHaveLength(1);
  return { outcome: outcomes[0], pasted };
}

/**
 * Gives a function, so that the sound starts when dictate calls it and not while the arguments are
 * put together.
 */
const say = (number: number) => () => stage.desktop.playIntoMicrophone(recordings[number]?.file ?? '');

/** What is said comes as text. The small model spells by ear, so a letter may differ, but no word may be missing. */
async function expectSpoken(number: number, meanwhile = () => {}) {
  const { outcome, pasted } = await dictate(() => {
    meanwhile();
    return say(number)();
  });
  expect([outcome, pasted.length]).toEqual(['succeeded', 1]);
  const text = recordings[number]?.text ?? '';
  expect(lettersWrong(`${pasted[0]}`, text), `heard "${pasted[0]}" for "${text}"`).toBeLessThan(3);
}

const sound = (...args: string[]) =>
  execFileSync('pactl', args, { env: stage.desktop.env, encoding: 'utf8' }).trim();

test('a spoken sentence becomes text, and what is none becomes none', async () => {
  await expectSpoken(6);
  // A second of silence between two sentences also shows that an empty dictation doesn't spoil the
  // next one.
  expect(await dictate(() => pause(1000))).toEqual({ outcome: 'silence', pasted: [] });
  await expectSpoken(2);
});

test('all is heard from the press of the key, which may yet be none, to its release', async () => {
  const file = path.join(stage.folder, 'at-once.wav');
  // The filter cuts what is below -45 dB from the start, turns the sound around, cuts again and
  // turns it back. So the speech begins and ends with the file, and any delay in listening would
  // cost a letter.
  const withoutPauses = 'silenceremove=1:0:-45dB,areverse,silenceremove=1:0:-45dB,areverse';
  execFileSync('ffmpeg', [
    '-y',
    '-loglevel',
    'error',
    '-i',
    recordings[0]?.file ?? '',
    '-af',
    withoutPauses,
    file,
  ]);
  // The sound server lists one line for each stream that reads from a source, so the list changes
  // as soon as the page opens the microphone.
  const listeners = () => sound('list', 'short', 'source-outputs');
  const before = listeners();
  overlay.page.send('open-microphone');
  // Asked every 5 ms, so that the sentence starts almost together with the stream.
  await expect.poll(listeners, { interval: 5 }).not.toBe(before);
  // Played before dictate sends the start, so the first sounds fall in the time when the key press
  // is not yet a dictation.
  const saying = stage.desktop.playIntoMicrophone(file);
  const { pasted } = await dictate(() => saying);
  const text = recordings[0]?.text ?? '';
  expect(lettersWrong(`${pasted[0]}`, text), `heard "${pasted[0]}" for "${text}"`).toBeLessThan(3);
});

test('what is recognised while one speaks is what the whole recording gives', async () => {
  // The spy only counts; the requests still reach the worker.
  const request = vi.spyOn(worker, 'request');
  const { pasted } = await dictate(say(recordings.length - 1));
  // Counted before the whole recording is recognised, which may send requests of its own through
  // the same worker.
  const pieces = request.mock.calls.length;
  const { text, chunksTotal } = await engine.transcribeAudioBuffer(recording);
  // As many requests as the whole has chunks: nothing was recognised a second time after the key
  // was released.
  expect([pasted, pieces]).toEqual([[text], chunksTotal]);
});

test('all that was said comes, though the page was busy when the key was released', async () => {
  // The loop holds the page's thread for 4 s from about the start of the sentence, so the blocks
  // of sound and the stop pile up and are handled late.
  const beBusy = '(() => { const end = performance.now() + 4000; while (performance.now() < end); })()';
  await expectSpoken(6, () => void overlay.page.run(beBusy));
});

/** Gives what plugs it in again. */
function unplugMicrophone() {
  // Takes the module's number, to unload it, and its arguments, to load it again just as it was.
  const [, id = '', settings = ''] =
    sound('list', 'short', 'modules').match(/^(\d+)\tmodule-remap-source\t(.*?)\s*$/m) ?? [];
  const plugIn = () => sound('load-module', 'module-remap-source', ...settings.split(' '));
  sound('unload-module', id);
  // Also brings the microphone back when the test fails or never plugs it in, as the later tests
  // need it. The check keeps a second one from being loaded.
  onTestFinished(() => {
    if (!sound('list', 'short', 'sources').includes('\tmicrophone\t')) plugIn();
  });
  return plugIn;
}

test('a microphone that was unplugged is missed, and heard again when it is back', async () => {
  const plugIn = unplugMicrophone();
  expect(await dictate(() => pause(300))).toEqual({ outcome: 'No Microphone Found', pasted: [] });
  // The notice may arrive after the outcome, so it is polled for.
  await expect.poll(() => notices).toEqual(['Микрофон недоступен']);
  plugIn();
  await expectSpoken(6);
});

test('a microphone that is unplugged ends the recording, though the key is still held', async () => {
  const { pasted } = await dictate(async () => {
    await say(6)();
    unplugMicrophone();
    // Waited for inside the dictation, before dictate sends the stop: only the unplugging can have
    // ended it.
    await expect.poll(() => outcomes).toEqual(['succeeded']);
  });
  expect(lettersWrong(`${pasted}`, recordings[6]?.text ?? '')).toBeLessThan(3);
});

test('the microphone is heard after the sound server has restarted', async () => {
  const servers = () => ['pulseaudio', 'pipewire', 'wireplumber'].flatMap(stage.processes);
  for (const id of servers()) process.kill(id);
  // The old servers have to be gone before new ones start, or the page might just keep its old
  // connection.
  await expect.poll(servers).toEqual([]);
  await stage.desktop.startSound();
  expect(await dictate(say(6))).toEqual({ outcome: 'succeeded', pasted: [recordings[6]?.text] });
});

test('a remote endpoint that fails leaves the next dictation working', async () => {
  let reply: [status: number, body: string] | undefined;
  const server = createServer((request, response) => {
    request.resume().on('end', () => {
      // No reply means that the connection is cut without an answer. The header lets the page read
      // an answer that comes from another origin.
      if (!reply) request.socket.destroy();
      else response.writeHead(reply[0], { 'Access-Control-Allow-Origin': '*' }).end(reply[1]);
    });
  });
  // Port 0 lets the system choose a free one, which is read from the server afterwards.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  // As the control panel does it: the overlay hears of it.
  const other = stage.shell.windows.create({ width: 100, height: 100, show: false });
  await other.page.load({ panel: 'true' });
  // A change to localStorage is announced only to the other pages of the same origin, not to the
  // one that made it, hence the second window.
  const configure = (url: string) =>
    other.page.run(`localStorage.setItem('remoteTranscriptionUrl', '${url}')`);
  // The setting would outlast the reload before the next test, so the local address is put back
  // while the window that can do it still exists.
  onTestFinished(async () => {
    await configure('vorlen-local://corvena/v1');
    other.destroy();
  });
  await configure(address);

  // The loop assigns the variable that the server reads: first an error status with an empty body,
  // then a cut connection.
  for (reply of [[500, ''], undefined] as (typeof reply)[]) {
    expect(await dictate(say(4))).toEqual({ outcome: 'transcription_failed', pasted: [] });
  }
  reply = [200, '{"text": "Э-э, издалека."}'];
  // The hesitation and the full stop are gone from the pasted text, so a remote answer is tidied
  // before it is pasted.
  expect(await dictate(say(4))).toEqual({ outcome: 'succeeded', pasted: ['издалека'] });
});

test('many dictations leave no microphone open and no audio graph in memory', async () => {
  // An empty list still counts as one line, which does no harm, as the number is only compared
  // with the one at rest.
  const openStreams = () => sound('list', 'short', 'source-outputs').split('\n').length;
  await dictate(say(6)); // until the page has prepared all it draws with
  // The capture closes its microphone with a delay of 250 ms, and until then its stream would be
  // counted as being at rest.
  await pause(500);
  const atRest = openStreams();
  // Puts a constructor in place of AudioContext that notes each graph by a weak reference, which
  // doesn't itself keep the graph in memory.
  await overlay.page.run(`(() => {
    const graphs = [];
    const Graph = AudioContext;
    globalThis.AudioContext = function () {
      const graph = new Graph();
      graphs.push(new WeakRef(graph));
      return graph;
    };
    // Litter makes the page tidy up.
    globalThis.countGraphs = () => {
      globalThis.litter = Array.from({ length: 1e6 }, () => ({}));
      return graphs.filter((graph) => graph.deref()).length;
    };
  })()`);
  for (let i = 0; i < 10; i++) expect((await dictate(() => pause(600))).outcome).toBe('silence');
  await expect.poll(openStreams).toBe(atRest);
  // Each poll makes a million objects anew to provoke a collection. A few of the ten graphs may
  // linger, as nothing says when the collector takes them, but not half of them.
  await expect.poll(() => overlay.page.run('countGraphs()')).toBeLessThan(5);
});
