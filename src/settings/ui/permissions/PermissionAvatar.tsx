/*
 * Draws a decorative badge for a permission, a glyph on a gradient, hidden from screen readers.
 * The kind picks the glyph and a number picks the gradient. Both glyphs share one frame and draw
 * in currentColor, so the CSS text colour decides theirs.
 */
import type { ReactNode } from 'react';

export type PermissionKind = 'microphone' | 'accessibility';

/** From top to bottom. */
const GRADIENTS = [
  ['#ff885e', '#ff516a'],
  ['#ffcd6a', '#ffa85c'],
  ['#82b1ff', '#665fff'],
  ['#a0de7e', '#54cb68'],
  ['#53edd6', '#28c9b7'],
  ['#72d5fd', '#2a9ef1'],
  ['#e0a2f3', '#d669ed'],
] as const;

interface PermissionAvatarProps {
  kind: PermissionKind;
  /** Chooses the colours. */
  userId: number;
  /**
   * In pixels, for the box alone: the glyph stays 24 by 25.
   */
  size?: number;
}

export function PermissionAvatar({ kind, userId, size = 40 }: PermissionAvatarProps) {
  // The remainder keeps large numbers in range: 9 % 7 is 2, the third pair. For -1 it is -1, which
  // finds nothing, so the first pair steps in.
  const colours = GRADIENTS[userId % GRADIENTS.length] ?? GRADIENTS[0];
  const background = `linear-gradient(${colours.join()})`;
  return (
    <div className="permission-avatar" style={{ width: size, height: size, background }} aria-hidden="true">
      {kind === 'microphone' ? <MicrophoneGlyph /> : <AccessibilityGlyph />}
    </div>
  );
}

const Glyph = ({ children }: { children: ReactNode }) => (
  <svg
    width={24}
    height={25}
    viewBox="0 0 24 25"
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    strokeLinejoin="round"
    aria-hidden="true"
  >
    {children}
  </svg>
);

export const MicrophoneGlyph = () => (
  <Glyph>
    <rect x={8.5} y={2.5} width={7} height={12} rx={3.5} fill="currentColor" stroke="none" />
    <path d="M5 11.5a7 7 0 0 0 14 0M12 18.5v3.5" />
  </Glyph>
);

/** A screen on which something has been done. */
export const AccessibilityGlyph = () => (
  <Glyph>
    <rect x={3} y={4} width={18} height={13} rx={3} />
    <path d="m8.5 10.5 2.5 2.5 4.5-5M8 21h8" />
  </Glyph>
);
