/**
 * Limits a number to an inclusive range; `max` wins if `min` is larger.
 */
export type Bounds = { min: number; max: number }

export const clamp = (value: number, { min, max }: Bounds): number => Math.min(max, Math.max(min, value))
