import { domLayout, LazyMotion } from 'motion/react';
import type { ReactNode } from 'react';

/** Every view with animated kit elements stands in one: it gives them what they need, and no more. */
export function MotionProvider({ children }: { children: ReactNode }) {
  return (
    <LazyMotion features={domLayout} strict>
      {children}
    </LazyMotion>
  );
}
