/**
 * Collects constant settings for animations: springs, easing curves, durations, and transitions
 * built from the latter two or from a spring of their own. `as const` keeps `'spring'` and the
 * numbers as literal, read-only types.
 */
export const SPRING_PRESETS = {
  APPLE: { type: 'spring', stiffness: 640, damping: 40 },
  MATERIAL: { type: 'spring', stiffness: 800, damping: 60, mass: 1 },
  DROPDOWN: { type: 'spring', stiffness: 500, damping: 32 },
  SNAP: { type: 'spring', stiffness: 120, damping: 20 },
  GENTLE: { type: 'spring', stiffness: 500, damping: 40 },
  SNACKBAR: { type: 'spring', stiffness: 280, damping: 26 },
} as const;

export const EASING_PRESETS = {
  MATERIAL_STANDARD: [0.26, 0.08, 0.25, 1],
  LINEAR: 'linear',
  EASE_IN_OUT: 'easeInOut',
} as const;

/** Milliseconds; the transitions below count in seconds. */
export const DURATION_PRESETS = {
  FAST: 150,
  NORMAL: 200,
  SLOW: 350,
  BALANCE_ANIMATION: 850,
  OPACITY: 200,
} as const;

/**
 * 200 milliseconds become 0.2 seconds here. `MORPH` gives opacity a longer spring, 0.35 against
 * 0.25.
 */
export const TRANSITION_PRESETS = {
  MATERIAL_STANDARD: { ease: EASING_PRESETS.MATERIAL_STANDARD, duration: DURATION_PRESETS.NORMAL / 1000 },
  MORPH: {
    type: 'spring',
    duration: 0.25,
    bounce: 0,
    opacity: { type: 'spring', duration: 0.35, bounce: 0 },
  },
} as const;
