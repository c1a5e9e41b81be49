import { copyFileSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import { DiarizationModels } from '../src/transcripts/speakers/diarizationModels.ts';

export const voiceFixtures = path.join(import.meta.dirname, 'fixtures/voices');

/** Puts small models, which know the four people of the fixtures, where the application keeps its own. */
export function installVoiceModels(folder: string): DiarizationModels {
  const models = new DiarizationModels({ folder });
  for (const [role, fixture] of [
    ['segmentation', 'segmentation.onnx'],
    ['embedding', 'speaker.onnx'],
    ['vad', 'silero_vad.onnx'],
  ] as const) {
    const file = models.getPath(role);
    mkdirSync(path.dirname(file), { recursive: true });
    copyFileSync(path.join(voiceFixtures, fixture), file);
  }
  return models;
}
