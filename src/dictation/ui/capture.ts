import type { UnfinishedRecording } from '../../speech/common/speechChannels.ts';
import { type MeterReading, readMeter } from './audioLevel.ts';
import blockRecorder from './blockRecorder.ts?worker&url';
import { stopTracks, watchMicrophone } from './microphone.ts';
import { createLocalSpeechGateState, recordLocalSpeechWindow, type SpeechGateState } from './speechGate.ts';
import { createWav, WAV_BYTES_PER_MS, WavWriter } from './wavWriter.ts';

export const MIN_TRANSCRIBABLE_DURATION_MS = 200;
/** Closing a microphone holds up the page for 50 ms, in which no text could arrive. Most have by then. */
const CLOSE_AFTER_MS = 250;
/**
 * By way of WebKit's network process the blocks come from the audio thread. Where that hangs, this page is ended long
 * before, and the next one listens.
 */
const BLOCKS_ARRIVE_AFTER_MS = 5000;
/**
 * WebKit keeps what it hears until the audio thread has begun, and then stays behind by as much: by 0.15 s, and on a
 * busy machine by 0.6. A sound server that has lost a part of the recording can't make up for it, however long we wait.
 */
const LAST_WORDS_ARRIVE_AFTER_MS = 1000;
/** A quarter of a second: as much is lost with a page that dies. */
const BLOCKS_HANDED_ON_AT_ONCE = 5;

/** What a microphone heard from start to stop. */
export interface Recording {
  wav: Uint8Array<ArrayBuffer>;
  durationMs: number;
  speech: SpeechGateState;
}

export interface Capture {
  readonly startedAt: number;
  /** Lets go of the microphone. What was said after the end doesn't count. */
  stop(end?: number): Promise<Recording>;
  /** The end of every capture, stopped or not: nobody needs anything of it any more. */
  discard(): void;
}

export interface CaptureCallbacks {
  onAudioLevel(reading: MeterReading): void;
  /** It was unplugged: nothing more will be heard. */
  onMicrophoneGone(): void;
}

/**
 * Records from now on. Fulfilled once it is sure that nothing said is lost. What `isHandedOn` also reaches the main
 * process while it is being said: there the engine begins with it, and there it outlives this page.
 */
export async function startCapture(
  microphone: MediaStream,
  isHandedOn: boolean,
  { onAudioLevel, onMicrophoneGone }: CaptureCallbacks,
): Promise<Capture> {
  const id = crypto.randomUUID();
  const startedAt = performance.now();
  let graph: AudioContext | undefined;
  let recorder: AudioWorkletNode | undefined;
  let source: AudioNode | undefined;
  const firstBlock = Promise.withResolvers<void>();
  const lastBlock = Promise.withResolvers<void>();
  const unwatch = watchMicrophone(microphone, onMicrophoneGone);
  let isOpen = true;

  function close() {
    if (!isOpen) return;
    isOpen = false;
    unwatch();
    // What still runs, is connected or listens would keep its memory for good, also in a closed graph.
    recorder?.port.postMessage(0);
    source?.disconnect();
    setTimeout(() => {
      recorder?.port.close();
      lastBlock.resolve(); // without a sound card the audio thread doesn't answer
      stopTracks(microphone);
      graph?.close().catch(() => {});
    }, CLOSE_AFTER_MS);
  }
  function discard() {
    if (recorder) recorder.port.onmessage = null;
    close();
    if (isHandedOn) globalThis.bridge.notifyRecordingOver(id);
  }

  try {
    graph = new AudioContext();
    // Before the module, which else takes 60 ms longer.
    source = graph.createMediaStreamSource(microphone);
    await graph.audioWorklet.addModule(blockRecorder);
    const { sampleRate } = graph;
    const wav = new WavWriter(sampleRate);
    const speech = createLocalSpeechGateState();
    // It leads nowhere: on the way to the speakers WebKit would drop parts of the recording.
    recorder = new AudioWorkletNode(graph, 'block-recorder');
    recorder.port.onmessage = ({ data: block }: MessageEvent<Float32Array | null>) => {
      if (block?.length === 0) return firstBlock.resolve();
      if (block) {
        wav.add(block);
        const reading = readMeter(block);
        recordLocalSpeechWindow(speech, reading);
        onAudioLevel(reading);
      }
      if (isHandedOn && (!block || speech.windowCount % BLOCKS_HANDED_ON_AT_ONCE === 0))
        globalThis.bridge.notifyRecordedSamples(id, wav.takeNew());
      if (!block) lastBlock.resolve();
    };
    source.connect(recorder);

    setTimeout(firstBlock.reject, BLOCKS_ARRIVE_AFTER_MS, new Error('no sound arrives'));
    await firstBlock.promise;
    // Of a mere touch of the key nobody is to see anything.
    await new Promise((resolve) =>
      setTimeout(resolve, startedAt + MIN_TRANSCRIBABLE_DURATION_MS - performance.now()),
    );
    return {
      startedAt,
      discard,
      async stop(end = performance.now()) {
        const durationMs = Math.round(end - startedAt);
        recorder?.port.postMessage((durationMs / 1000) * sampleRate);
        setTimeout(close, LAST_WORDS_ARRIVE_AFTER_MS);
        await lastBlock.promise;
        close();
        return { wav: wav.finish(), durationMs, speech };
      },
    };
  } catch (error) {
    discard();
    throw error;
  }
}

/** What a page that died had recorded. Whether it holds speech, the engine will find out. */
export const resumeCapture = ({ id, samples }: UnfinishedRecording): Capture => ({
  startedAt: 0,
  stop: async () => ({
    wav: createWav([new Int16Array(samples.buffer)]),
    durationMs: samples.length / WAV_BYTES_PER_MS,
    speech: createLocalSpeechGateState(),
  }),
  discard: () => globalThis.bridge.notifyRecordingOver(id),
});
