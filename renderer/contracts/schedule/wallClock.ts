/* Here, a wall-clock time is a number: the timestamp at which a clock in UTC shows that time. */

type WallClockParts = Record<'year' | 'month' | 'day' | 'hour' | 'minute' | 'second', number>

/**
 * How far before and after a time the offset of its time zone is read, in case the clocks change near that
 * time. This is more than any offset from UTC, and less than the time between two clock changes.
 */
const AROUND_MS = 36 * 3_600_000

/** Returns the time that the clocks of a time zone show at an instant, to the second. */
export function wallClockTime(instant: number, timeZone: string): number {
  const { year, month, day, hour, minute, second } = zonedWallClockParts(instant, timeZone)
  return Date.UTC(year, month - 1, day, hour, minute, second)
}

/** Returns when the clocks of a time zone first show a time. Undefined if they skip it. */
export function firstInstantShowing(time: number, timeZone: string): number | undefined {
  return [time - AROUND_MS, time + AROUND_MS]
    .map((near) => time - (wallClockTime(near, timeZone) - near))
    .find((instant) => wallClockTime(instant, timeZone) === time)
}

/** Cached, because creating a format takes much longer than using it. */
const formats = new Map<string, Intl.DateTimeFormat>()

function zonedWallClockParts(instant: number, timeZone: string): WallClockParts {
  let format = formats.get(timeZone)
  if (!format) {
    const [year, month, day, hour, minute, second] = Array<'numeric'>(6).fill('numeric')
    format = new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year,
      month,
      day,
      hour,
      minute,
      second,
    })
    formats.set(timeZone, format)
  }
  const parts = format.formatToParts(instant).map(({ type, value }) => [type, Number(value)])
  return Object.fromEntries(parts) as WallClockParts
}
