import { logger } from '../../base/ui/logger.ts';
import { type MeterReading, readMeter } from './audioLevel.ts';
import { createLocalSpeechGateState, recordLocalSpeechWindow, type SpeechGateState } from './speechGate.ts';
import { WavWriter } from './wavWriter.ts';

const BLOCK_FRAMES = 4096;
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

export function startCapture(
  microphone: MediaStream,
  onAudioLevel: (reading: MeterReading) => void,
): Capture {
  const speech = createLocalSpeechGateState();
  let graph: AudioContext | undefined;
  let meter: ReturnType<typeof setInterval> | undefined;

  function close() {
    clearInterval(meter);
    for (const track of microphone.getTracks()) track.stop();
    graph?.close().catch(() => {});
  }

  try {
    graph = new AudioContext();
    const wav = new WavWriter(graph.sampleRate);
    const source = graph.createMediaStreamSource(microphone);
    record(source, microphone, (samples) => wav.add(samples));

    const startedAt = performance.now();
    meter = startMeter(source, (reading) => {
      recordLocalSpeechWindow(speech, reading);
      onAudioLevel(reading);
    });
    return {
      discard: close,
      stop() {
        clearInterval(meter);
        setTimeout(close, CLOSE_AFTER_MS);
        return { wav: wav.finish(), durationMs: Math.round(performance.now() - startedAt), speech };
      },
    };
  } catch (error) {
    close();
    throw error;
  }
}

/** Hands over the first channel, block by block. A worklet could too, but WebKit keeps 3 MB of each for good. */
function record(source: AudioNode, microphone: MediaStream, onSamples: (samples: Float32Array) => void) {
  const { context } = source;
  const channels = microphone.getAudioTracks()[0]?.getSettings().channelCount ?? 1;
  const recorder = context.createScriptProcessor(BLOCK_FRAMES, channels, 1);
  recorder.onaudioprocess = ({ inputBuffer }) => onSamples(inputBuffer.getChannelData(0));
  // It runs only while it leads somewhere. On the way to the speakers WebKit drops parts of the recording.
  source.connect(recorder).connect(context.createAnalyser());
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
