/* A wall-clock time is written here as the instant at which clocks in UTC show it. */

type WallClockParts = Record<'year' | 'month' | 'day' | 'hour' | 'minute' | 'second', number>

/** Further than any zone is from UTC, and nearer than two changes of its clocks are to each other. */
const AROUND_MS = 36 * 3_600_000

/** What the clocks of a zone show at an instant, to the second. */
export function wallClockTime(instant: number, timeZone: string): number {
  const { year, month, day, hour, minute, second } = zonedWallClockParts(instant, timeZone)
  return Date.UTC(year, month - 1, day, hour, minute, second)
}

/** When the clocks of a zone first show a time. Nothing for one that they jump over. */
export function firstInstantShowing(time: number, timeZone: string): number | undefined {
  return [time - AROUND_MS, time + AROUND_MS]
    .map((near) => time - (wallClockTime(near, timeZone) - near))
    .find((instant) => wallClockTime(instant, timeZone) === time)
}

/** Making one costs far more than using it. */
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
