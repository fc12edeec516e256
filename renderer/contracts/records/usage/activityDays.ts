/*
 * Calculations for the activity statistics. A host uses them for one device, and a client for all devices
 * together. Days are strings such as `2025-03-01`.
 */

/** Separates provider and model in a model's key. */
export const MODEL_KEY_SEPARATOR = '\u001F'

const DAY_MS = 86_400_000

export const percentOf = (count: number, total: number): number =>
  total > 0 ? Math.round((count / total) * 1000) / 10 : 0

export function heatIntensity(count: number, max: number): 0 | 1 | 2 | 3 | 4 {
  if (count <= 0 || max <= 0) return 0
  const share = count / max
  if (share <= 0.25) return 1
  if (share <= 0.5) return 2
  return share <= 0.75 ? 3 : 4
}

/** Days since 1970. Returns 0 for an invalid text, because counting a streak from NaN would never end. */
export function dayNumber(day: string): number {
  const [year = 1970, month = 1, date = 1] = day.split('-').map(Number)
  return Math.floor(Date.UTC(year, month - 1, date) / DAY_MS) || 0
}

export const dayOfNumber = (number: number): string => new Date(number * DAY_MS).toISOString().slice(0, 10)

/**
 * Returns the lengths of the current and the longest streak, in days. A streak that ended on the day before
 * `referenceDay` still counts as the current one, because the user can continue it today.
 */
export function computeDayStreaks(
  activeDays: Iterable<string>,
  referenceDay: string | undefined,
): { current: number; longest: number } {
  const active = new Set(Array.from(activeDays, dayNumber))
  if (referenceDay === undefined) return { current: 0, longest: 0 }
  const runEndingAt = (last: number) => {
    let first = last
    while (active.has(first)) first -= 1
    return last - first
  }
  const today = dayNumber(referenceDay)
  const ends = [...active].filter((day) => !active.has(day + 1))
  return {
    current: runEndingAt(today) || runEndingAt(today - 1),
    longest: Math.max(0, ...ends.map(runEndingAt)),
  }
}

export const hourLabel12 = (hour: number): string => `${hour % 12 || 12} ${hour < 12 ? 'AM' : 'PM'}`
