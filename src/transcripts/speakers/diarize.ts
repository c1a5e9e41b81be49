// Tells who speaks when in a recording: one line "start -- end speaker_NN" for each stretch of speech. A program of its
// own, as it takes a processor for a while, and much memory.
import { parseArgs } from 'node:util';
import sherpa from 'sherpa-onnx-node';
import { intraOpNumThreads as numThreads } from '../../speech/worker/runtime.ts';

const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    'segmentation.pyannote-model': { type: 'string' },
    'embedding.model': { type: 'string' },
    'clustering.num-clusters': { type: 'string' },
    'clustering.cluster-threshold': { type: 'string' },
    'min-duration-on': { type: 'string' },
    'min-duration-off': { type: 'string' },
  },
});
const diarizer = new sherpa.OfflineSpeakerDiarization({
  segmentation: { pyannote: { model: values['segmentation.pyannote-model'] }, numThreads },
  embedding: { model: values['embedding.model'], numThreads },
  clustering: {
    numClusters: Number(values['clustering.num-clusters']),
    threshold: Number(values['clustering.cluster-threshold']),
  },
  minDurationOn: Number(values['min-duration-on']),
  minDurationOff: Number(values['min-duration-off']),
});
const { samples } = sherpa.readWave(positionals[0] as string);
for (const { start, end, speaker } of diarizer.process(samples)) {
  console.log(`${start.toFixed(3)} -- ${end.toFixed(3)} speaker_${String(speaker).padStart(2, '0')}`);
}
