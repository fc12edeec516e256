/*
 * Turns seconds into a short text, from the largest unit that fits and the one after it.
 */
import { formatUnit, type TimeUnit } from './unitFormats.ts'

const UNITS: readonly [TimeUnit, number][] = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1],
]

/** Formats a duration by its two largest units: "2h 5m". */
export function formatDurationSeconds(seconds: number): string {
  // Negative input counts as 0, and fractions are dropped.
  let rest = Math.max(0, Math.floor(seconds))
  const first = UNITS.findIndex(([, size]) => rest >= size)
  if (first < 0) return formatUnit(0, 'second')
  const parts: string[] = []
  for (const [unit, size] of UNITS.slice(first, first + 2)) {
    const value = Math.floor(rest / size)
    rest -= value * size
    // Skips a zero: 3605 gives one hour and 0 minutes, so only the hour shows.
    if (value > 0) parts.push(formatUnit(value, unit))
  }
  return parts.join(' ')
}
