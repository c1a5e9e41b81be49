/**
 * Types only the part of the library used here: reading a WAV file, and a diarizer that turns its
 * samples into stretches with a numbered speaker.
 */
declare module 'sherpa-onnx-node' {
  const sherpa: {
    readWave(path: string): { samples: Float32Array; sampleRate: number };
    OfflineSpeakerDiarization: new (settings: {
      segmentation: { pyannote: { model?: string }; numThreads: number };
      embedding: { model?: string; numThreads: number };
      clustering: { numClusters: number; threshold: number };
      minDurationOn: number;
      minDurationOff: number;
    }) => { process(samples: Float32Array): { start: number; end: number; speaker: number }[] };
  };
  export default sherpa;
}
