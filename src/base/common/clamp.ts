/** The nearest value between two limits; by default a share of the whole. */
export const clamp = (value: number, low = 0, high = 1): number => Math.min(Math.max(value, low), high);
