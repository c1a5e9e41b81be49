/*
 * Measures how long the text takes to arrive after a long dictation ends, with the real recorder
 * page and a real recognition engine. Sound goes from `say` in the page through its recorder to
 * `recorded-samples`, and from there into the engine's recordings; the page then asks for the text
 * and hands it to `paste-text`, which stops the clock. Each round loads the page anew, waits until
 * it is ready, and replaces the microphone before the dictation starts. The result is one median
 * for each length asked for.
 */
import { cpSync, existsSync, globSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { appFolder, resourcesFolder } from '../../src/base/folders.ts';
import { pageScript } from '../../src/bridge/pageScript.ts';
import type { LocalTranscriptionRequest } from '../../src/speech/common/speechChannels.ts';
import { CorvenaLocalAsrManager } from '../../src/speech/corvenaLocalAsrManager.ts';
import { OnnxWorkerClient } from '../../src/speech/onnxWorkerClient.ts';
import { windowConfig } from '../../src/windows/windowConfig.ts';
import { openTestShell } from '../../test/shell.ts';
import { recordings } from '../../test/vorlen.ts';
import { median } from './median.ts';

const ROUNDS = 3;
/** So much is handed to the recorder at once. */
const PART_SECONDS = 10;
/**
 * Counts what arrives on `recorded-samples`. The worker's audio is counted at 64,000 bytes a
 * second instead: 16,000 samples of 4 bytes.
 */
const BYTES_PER_SECOND = 32_000;
/** What the full model takes for a piece of 25 seconds. */
const PIECE_MS = 700;
const PIECE_BYTES = 25 * 64_000;

/** The full model, where this user has it, else the small one, which takes as long when `isSlow`. */
async function startEngine(isSlow: () => boolean) {
  const userData = join(homedir(), '.config/Vorlen-development');
  const worker = new OnnxWorkerClient();
  const hasFullModel = existsSync(
    join(userData, 'model-cache/corvena/corvena-v3-e2e-rnnt/v3_e2e_rnnt_encoder.onnx'),
  );
  // The added pauses queue up here, so two requests at once take as long as two in a row.
  let turn = Promise.resolve();
  let underWay = 0;
  const request: typeof worker.request = async (method, payload, options) => {
    underWay++;
    const reply = await worker.request(method, payload, options).finally(() => underWay--);
    // `isSlow` is asked after the reply, so a piece that was under way at the release is slowed
    // too. Ten seconds are 640,000 bytes and wait 700 × 640,000 / 1,600,000 = 280 ms.
    if (method === 'corvena.transcribe' && !hasFullModel && isSlow()) {
      const { pcmBuffer } = payload as { pcmBuffer: Uint8Array };
      turn = turn.then(() => pause((PIECE_MS * pcmBuffer.length) / PIECE_BYTES));
      await turn;
    }
    return reply;
  };
  const getFolder = (name: string) => (name === 'resources' ? resourcesFolder : userData);
  const engine = new CorvenaLocalAsrManager(
    { getFolder, isPackaged: false },
    { worker: { request, on: worker.on.bind(worker) }, env: {} },
  );
  await engine.start();
  return { engine, isBusy: () => underWay > 0, stop: () => worker.stop() };
}

/** Runs in the page: its recorder hears what `say` hands it, a recording that begins anew at its end. */
async function replaceMicrophone(): Promise<void> {
  // The page gets this function as source text, so it can use nothing of this module, only its own
  // variables and the page's globals.
  const graph = new AudioContext();
  const file = await fetch('speech.wav');
  const samples = (await graph.decodeAudioData(await file.arrayBuffer())).getChannelData(0);
  const blockLength = graph.sampleRate / 20;
  // The replacement below is no AudioNode, and a real `connect` would refuse it.
  MediaStreamAudioSourceNode.prototype.connect = (() => {}) as never;
  globalThis.AudioWorkletNode = class {
    port: MessagePort;
    constructor() {
      const { port1, port2 } = new MessageChannel();
      this.port = port1;
      port2.postMessage(new Float32Array());
      // A port keeps the order of its messages, so this answer arrives after the blocks that were
      // said before it.
      port2.onmessage = () => port2.postMessage(null);
      let block = 0;
      const say = (seconds: number) => {
        // A block lasts 50 ms, so `say(10)` sends 200 of them. `block` outlives the call, and the
        // next one goes on where this ended.
        for (const end = block + seconds * 20; block < end; block++) {
          const start = (block * blockLength) % (samples.length - blockLength);
          port2.postMessage(samples.slice(start, start + blockLength));
        }
      };
      Object.assign(globalThis, { say });
    }
  } as never;
}

/** From the release of the key to the text, with a recogniser as slow as the full model, in milliseconds. */
export async function measureLongDictations(lengths: number[]): Promise<number[]> {
  const stage = await openTestShell({});
  cpSync(join(appFolder, 'dist/pages'), stage.folder, { recursive: true });
  cpSync(recordings.at(-1)?.file ?? '', join(stage.folder, 'speech.wav'));
  let isReleased = false;
  let heardBytes = 0;
  const { engine, isBusy, stop } = await startEngine(() => isReleased);
  let text = Promise.withResolvers<void>();
  let ready = Promise.withResolvers<void>();
  // A channel that isn't listed is answered with undefined. The functions read `text` and `ready`
  // when they are called, and so settle the promises of the current round.
  const answers: Record<string, (...args: never[]) => unknown> = {
    'get-corvena-sidecar-status': () => engine.getStatus(),
    'transcribe-local-corvena': async ({ audio }: LocalTranscriptionRequest) => {
      const { text } = await engine.transcribeDictation(audio);
      return { success: true, text };
    },
    'recorded-samples': (id: string, samples: Uint8Array) => {
      heardBytes += samples.length;
      engine.recordings.add(id, samples);
    },
    'recording-over': (id: string) => engine.recordings.end(id),
    'take-unfinished-recordings': () => [],
    'unregister-cancel-hotkey': () => ready.resolve(),
    'paste-text': () => {
      text.resolve();
      return { inserted: true };
    },
  };
  const tables = globSync('src/*/common/*Channels.ts', { cwd: appFolder }).map(
    (file) => import(join(appFolder, file)),
  );
  const bridgeTable = Object.assign({}, ...(await Promise.all(tables)).flatMap(Object.values));
  stage.shell.channels.setPageScript(pageScript(bridgeTable));
  stage.shell.channels.serve(({ channel, args }) => answers[channel]?.(...(args as never[])));
  const { page } = stage.shell.windows.create(windowConfig('linux', {}).MAIN_WINDOW_CONFIG);

  const waits: number[] = [];
  for (const seconds of lengths) {
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      // The new promises must be there before the page loads, for it may report itself ready
      // during the load.
      [text, ready] = [Promise.withResolvers(), Promise.withResolvers()];
      [isReleased, heardBytes] = [false, 0];
      await page.load();
      await ready.promise;
      await page.run(`(${replaceMicrophone})()`);
      page.send('start-dictation');
      while (!(await page.run('Boolean(globalThis.say)'))) await pause(10);
      // Sound is handed over in whole parts, so lengths are multiples of 10 seconds. After the
      // first part the loop waits for 9.9 × 32,000 = 316,800 bytes and for an idle worker.
      for (let said = PART_SECONDS; said <= seconds; said += PART_SECONDS) {
        await page.run(`say(${PART_SECONDS})`);
        // People speak more slowly: with them the recogniser keeps up.
        while (heardBytes < (said - 0.1) * BYTES_PER_SECOND || isBusy()) await pause(1);
      }
      // Set before the page hears of the release, so that the pieces still to come are slowed.
      isReleased = true;
      const released = performance.now();
      page.send('stop-dictation');
      await text.promise;
      times.push(performance.now() - released);
    }
    waits.push(median(times));
  }
  await stage.close();
  await stop();
  return waits;
}
