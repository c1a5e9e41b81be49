/** The nearest value between two limits, by default a share of the whole. Where they cross, the lower one counts. */
export const clamp = (value: number, low = 0, high = 1): number => Math.max(low, Math.min(value, high));
