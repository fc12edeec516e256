import { CronExpressionParser } from 'cron-parser'
import {
  isFiveFieldNumericCron,
  isValidIanaTimeZone,
  normalizeCronExpression,
  withoutRepeatedValues,
} from './cron.ts'
import type { ScheduleRecurrence } from '../records/automation/schedule.ts'
import { firstInstantShowing, wallClockTime } from './wallClock.ts'

/*
 * Calculates when a schedule runs next. The host and the preview in the editor both use this, so that they
 * always agree.
 */

type Recurrence<Kind> = Extract<ScheduleRecurrence, { kind: Kind }>

const INTERVAL_UNIT_MS = { minutes: 60_000, hours: 3_600_000, days: 86_400_000 } as const
const CRON_SEARCH_YEARS = 10
const CRON_MAX_CANDIDATES = 2000

/** Returns the first run after `now`, or null if there is none. Throws like `nextCronOccurrence`. */
export function computeNextRunAt(recurrence: ScheduleRecurrence, now: number): string | null {
  switch (recurrence.kind) {
    case 'once': {
      const runAt = Date.parse(recurrence.runAt)
      return runAt > now ? new Date(runAt).toISOString() : null
    }
    case 'interval':
      return nextIntervalRunAfter(recurrence, now, now)
    case 'cron':
      return nextCronOccurrence(recurrence.expression, recurrence.timeZone, now)
    case 'hourly':
      return nextHourlyRun(recurrence.minute, now)
    case 'weekly': {
      const { days, time, timeZone } = recurrence
      if (!timeZone) return nextLocalWeeklyRun(recurrence, now)
      return nextCronOccurrence(`${time.slice(3)} ${time.slice(0, 2)} * * ${days.join(',')}`, timeZone, now)
    }
    default:
      return recurrence satisfies never
  }
}

/**
 * Returns the next run of a schedule that repeats at a fixed interval. The intervals are counted from
 * `anchor`, and the first run is one interval after it.
 */
export function nextIntervalRunAfter(
  { every, unit }: Recurrence<'interval'>,
  anchor: number,
  now: number,
): string {
  const period = Math.round(every * INTERVAL_UNIT_MS[unit])
  const periods = Math.max(1, Math.floor((now - anchor) / period) + 1)
  return new Date(anchor + periods * period).toISOString()
}

/**
 * Returns the next run of a cron schedule. When the clocks change, a time that doesn't exist is skipped, and
 * a time that occurs twice only counts the first time.
 */
export function nextCronOccurrence(expression: string, timeZone: string, start: number): string {
  const normal = normalizeCronExpression(expression)
  // Check the expression first, because the parser would also accept names, four fields and "@daily".
  if (!isFiveFieldNumericCron(normal)) throw new Error('Cron expressions must contain five numeric fields.')
  if (!isValidIanaTimeZone(timeZone)) throw new Error('Invalid IANA time zone.')
  for (const time of cronMatches(withoutRepeatedValues(normal), wallClockTime(start, timeZone))) {
    const instant = firstInstantShowing(time, timeZone)
    if (instant !== undefined && instant > start) return new Date(instant).toISOString()
  }
  throw new Error('No real cron occurrence exists within the supported search window.')
}

/**
 * Yields the times at which the cron expression matches, without regard to the time zone. If the parser knew
 * the time zone, it would miss runs, or find none at all, when the clocks change at midnight or by half an
 * hour.
 */
function* cronMatches(expression: string, after: number): Generator<number> {
  const endDate = new Date(after)
  endDate.setUTCFullYear(endDate.getUTCFullYear() + CRON_SEARCH_YEARS)
  try {
    const cron = CronExpressionParser.parse(expression, { tz: 'UTC', currentDate: new Date(after), endDate })
    for (let taken = 0; taken < CRON_MAX_CANDIDATES; taken += 1) yield cron.next().getTime()
  } catch {
    // There are no more matching times. The parser throws if it finds none before the end date, or if a month
    // has no such day.
  }
}

/**
 * Calculates with timestamps, because an hour occurs twice when clocks are set back. Setting the minutes of a
 * Date in that hour would always return to its first occurrence.
 */
function nextHourlyRun(minute: number, now: number): string {
  const minutesAhead = (minute - new Date(now).getMinutes() + 60) % 60 || 60
  const { minutes } = INTERVAL_UNIT_MS
  return new Date((Math.floor(now / minutes) + minutesAhead) * minutes).toISOString()
}

function nextLocalWeeklyRun({ days, time }: Recurrence<'weekly'>, now: number): string | null {
  const today = new Date(now)
  const [hour, minute] = time.split(':').map(Number)
  for (let offset = 0; offset <= 7; offset += 1) {
    const date = new Date(today.getFullYear(), today.getMonth(), today.getDate() + offset, hour, minute)
    if (days.includes(date.getDay()) && date.getTime() > now) return date.toISOString()
  }
  return null
}
