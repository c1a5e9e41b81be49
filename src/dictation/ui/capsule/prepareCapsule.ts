import { SILENT_BANDS } from './capsuleAnimation.ts';
import { createCapsuleMotion } from './capsuleMotion.ts';
import { CapsuleRenderer } from './capsuleRenderer.ts';

/**
 * The system compiles a shader when it first draws with it, and keeps the result on disk. That can take half a second,
 * which no dictation should wait for: both looks are drawn once where nobody sees them.
 */
export function prepareCapsule(): void {
  const renderer = new CapsuleRenderer(document.createElement('canvas'));
  const motion = createCapsuleMotion();
  for (const state of ['listening', 'thinking'] as const) {
    motion.select(state);
    for (let step = 0; step < 3; step++) motion.tick(0.1, SILENT_BANDS);
    renderer.render(motion, SILENT_BANDS);
  }
  renderer.dispose();
}
