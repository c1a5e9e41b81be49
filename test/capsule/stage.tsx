import { createRoot } from 'react-dom/client';
import { levelToBands } from '../../src/dictation/ui/capsule/capsuleAnimation.ts';
import { type CapsuleState, createCapsuleMotion } from '../../src/dictation/ui/capsule/capsuleMotion.ts';
import { CapsuleRenderer } from '../../src/dictation/ui/capsule/capsuleRenderer.ts';
import {
  DictationCapsule,
  type DictationCapsuleProps,
} from '../../src/dictation/ui/capsule/DictationCapsule.tsx';

/** A stretch of time in one state, or fading, to one level of the voice. */
export type Stretch = [state: CapsuleState | 'fading', seconds: number, level?: number];

const FRAME = 1 / 60;

document.body.style.background = new URLSearchParams(location.search).get('background') ?? '';
const root = createRoot(document.getElementById('root') as HTMLElement);
const { requestAnimationFrame } = globalThis;
let frames = 0;

/** What tests call with `page.run`. */
const stage = {
  show: (capsule: DictationCapsuleProps) => root.render(<DictationCapsule {...capsule} />),
  hide: () => root.render(<DictationCapsule />),

  /** Fulfilled once it shows the picture at the end of some stretches, which is the same each time. */
  draw: async (...stretches: Stretch[]) => {
    const canvas = await new Promise<HTMLCanvasElement | null>((resolve) =>
      root.render(<canvas key={frames} className="virrel-capsule-canvas" ref={resolve} />),
    );
    play(canvas as HTMLCanvasElement, stretches);
    for (let frame = 0; frame < 3; frame++) await new Promise(globalThis.requestAnimationFrame);
  },

  /** How many frames anything in this page has asked for. */
  countFrames: () => frames,
};

function play(canvas: HTMLCanvasElement, stretches: Stretch[]): void {
  const motion = createCapsuleMotion();
  const renderer = new CapsuleRenderer(canvas);
  for (const [state, seconds, level = 0] of stretches) {
    motion.setPresent(state !== 'fading');
    if (state !== 'fading') motion.select(state);
    for (let time = 0; time < seconds; time += FRAME) {
      motion.tick(FRAME, levelToBands(level));
      renderer.render(motion, levelToBands(level), FRAME);
    }
  }
  if (renderer.error) throw renderer.error;
}

export type Stage = typeof stage;
Object.assign(globalThis, stage, {
  requestAnimationFrame: (draw: FrameRequestCallback) => {
    frames++;
    return requestAnimationFrame(draw);
  },
});
