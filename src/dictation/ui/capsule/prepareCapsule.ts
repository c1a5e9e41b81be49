import { SILENT_BANDS } from './capsuleAnimation.ts';
import { createCapsuleMotion } from './capsuleMotion.ts';
import { CapsuleRenderer } from './capsuleRenderer.ts';

/** When the application has started. */
const IDLE_DELAY = 2000;
const BREATH = 20;

/**
 * The system compiles a shader when it first draws with it, and keeps the result. That can take half a second, which
 * no dictation should wait for: both looks are drawn once where nobody sees them. Gives a function that calls it off.
 */
export function prepareCapsule(): () => void {
  let isWanted = true;
  void (async () => {
    await pause(IDLE_DELAY);
    if (!isWanted) return;
    const renderer = new CapsuleRenderer(document.createElement('canvas'));
    const motion = createCapsuleMotion();
    for (const state of ['listening', 'thinking'] as const) {
      // Between the two, a dictation that begins just now gets its turn.
      await pause(BREATH);
      if (!isWanted) break;
      motion.select(state);
      for (let step = 0; step < 3; step++) motion.tick(0.1, SILENT_BANDS);
      renderer.render(motion, SILENT_BANDS);
    }
    renderer.dispose();
  })();
  return () => {
    isWanted = false;
  };
}

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
