import { type MeterReading, readMeter } from './audioLevel.ts';
import blockRecorder from './blockRecorder.ts?worker&url';
import { stopTracks, watchMicrophone } from './microphone.ts';
import { createLocalSpeechGateState, recordLocalSpeechWindow, type SpeechGateState } from './speechGate.ts';
import { WavWriter } from './wavWriter.ts';

/** Closing a microphone holds up the page for 50 ms, in which no text could arrive. Most have by then. */
const CLOSE_AFTER_MS = 250;

/** What a microphone heard from start to stop. */
export interface Recording {
  wav: Uint8Array<ArrayBuffer>;
  durationMs: number;
  speech: SpeechGateState;
}

/** A running recording. Either way of ending it lets go of the microphone. */
export interface Capture {
  stop(): Promise<Recording>;
  discard(): void;
}

export interface CaptureCallbacks {
  onAudioLevel(reading: MeterReading): void;
  /** It was unplugged: nothing more will be heard. */
  onMicrophoneGone(): void;
}

export async function startCapture(
  microphone: MediaStream,
  { onAudioLevel, onMicrophoneGone }: CaptureCallbacks,
): Promise<Capture> {
  let graph: AudioContext | undefined;
  let recorder: AudioWorkletNode | undefined;
  let source: AudioNode | undefined;
  const lastBlock = Promise.withResolvers<void>();
  const unwatch = watchMicrophone(microphone, onMicrophoneGone);

  function discard() {
    unwatch();
    // What still runs, is connected or listens would keep its memory for good, also in a closed graph.
    recorder?.port.postMessage('end');
    source?.disconnect();
    setTimeout(() => {
      recorder?.port.close();
      lastBlock.resolve(); // without a sound card the audio thread doesn't answer
      stopTracks(microphone);
      graph?.close().catch(() => {});
    }, CLOSE_AFTER_MS);
  }

  try {
    graph = new AudioContext();
    // Before the module, which else takes 60 ms longer.
    source = graph.createMediaStreamSource(microphone);
    await graph.audioWorklet.addModule(blockRecorder);
    const wav = new WavWriter(graph.sampleRate);
    const speech = createLocalSpeechGateState();
    // It leads nowhere: on the way to the speakers WebKit would drop parts of the recording.
    recorder = new AudioWorkletNode(graph, 'block-recorder');
    recorder.port.onmessage = ({ data: block }: MessageEvent<Float32Array | null>) => {
      if (!block) return lastBlock.resolve();
      wav.add(block);
      const reading = readMeter(block);
      recordLocalSpeechWindow(speech, reading);
      onAudioLevel(reading);
    };
    source.connect(recorder);

    const startedAt = performance.now();
    return {
      discard,
      async stop() {
        const durationMs = Math.round(performance.now() - startedAt);
        discard();
        // A page that was busy hears of the key's release before it gets the last words.
        await lastBlock.promise;
        return { wav: wav.finish(), durationMs, speech };
      },
    };
  } catch (error) {
    discard();
    throw error;
  }
}
