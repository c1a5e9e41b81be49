import { logger } from '../../base/ui/logger.ts';
import { type MeterReading, readMeter } from './audioLevel.ts';
import blockRecorder from './blockRecorder.ts?worker&url';
import { createLocalSpeechGateState, recordLocalSpeechWindow, type SpeechGateState } from './speechGate.ts';
import { WavWriter } from './wavWriter.ts';

const METER_FRAMES = 2048;
const METER_PERIOD_MS = 50;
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
  stop(): Recording;
  discard(): void;
}

export async function startCapture(
  microphone: MediaStream,
  onAudioLevel: (reading: MeterReading) => void,
): Promise<Capture> {
  const speech = createLocalSpeechGateState();
  let graph: AudioContext | undefined;
  let recorder: AudioWorkletNode | undefined;
  let source: AudioNode | undefined;
  let meter: ReturnType<typeof setInterval> | undefined;

  function discard() {
    clearInterval(meter);
    // What still runs, is connected or listens would keep its memory for good, also in a closed graph.
    recorder?.port.postMessage('end');
    source?.disconnect();
    setTimeout(() => {
      recorder?.port.close();
      for (const track of microphone.getTracks()) track.stop();
      graph?.close().catch(() => {});
    }, CLOSE_AFTER_MS);
  }

  try {
    graph = new AudioContext();
    // Before the module, which else takes 60 ms longer.
    source = graph.createMediaStreamSource(microphone);
    await graph.audioWorklet.addModule(blockRecorder);
    const wav = new WavWriter(graph.sampleRate);
    // It leads nowhere: on the way to the speakers WebKit would drop parts of the recording.
    recorder = new AudioWorkletNode(graph, 'block-recorder');
    recorder.port.onmessage = ({ data }) => wav.add(data);
    source.connect(recorder);

    const startedAt = performance.now();
    meter = startMeter(source, (reading) => {
      recordLocalSpeechWindow(speech, reading);
      onAudioLevel(reading);
    });
    return {
      discard,
      stop() {
        const durationMs = Math.round(performance.now() - startedAt);
        discard();
        return { wav: wav.finish(), durationMs, speech };
      },
    };
  } catch (error) {
    discard();
    throw error;
  }
}

/** A recording goes on without a meter; nobody then takes it for silence. */
function startMeter(source: AudioNode, onReading: (reading: MeterReading) => void) {
  try {
    const analyser = source.context.createAnalyser();
    analyser.fftSize = METER_FRAMES;
    source.connect(analyser);
    const samples = new Uint8Array(METER_FRAMES);
    return setInterval(() => {
      analyser.getByteTimeDomainData(samples);
      onReading(readMeter(samples));
    }, METER_PERIOD_MS);
  } catch (error) {
    void logger.warn('Audio level gate setup failed, skipping', { error }, 'audio');
  }
}
