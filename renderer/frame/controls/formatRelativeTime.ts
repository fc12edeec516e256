import { formatTime } from '../text/formatTime.ts'
import { t } from '../text/t.ts'
import { formatUnit, type TimeUnit } from './unitFormats.ts'

const MINUTE = 60_000
const UNITS: readonly [TimeUnit, number][] = [
  ['week', 7 * 24 * 60 * MINUTE],
  ['day', 24 * 60 * MINUTE],
  ['hour', 60 * MINUTE],
  ['minute', MINUTE],
]
const LONGEST_AGE = 5 * 7 * 24 * 60 * MINUTE

/**
 * Formats how long ago a time was, short enough for rows: "now", "5m", "3d", then the date. Future times show
 * as "now", because other machines' clocks may be ahead.
 */
export function formatRelativeTime(iso: string, now = Date.now()): string {
  const time = Date.parse(iso)
  if (Number.isNaN(time)) return ''
  const age = now - time
  if (age < MINUTE) return t('now')
  if (age >= LONGEST_AGE) return formatDate(time, now)
  const [unit, size] = UNITS.find(([, length]) => age >= length)!
  return formatUnit(Math.floor(age / size), unit)
}

function formatDate(time: number, now: number): string {
  return formatTime(new Date(time), shortDate(time, now))
}

function shortDate(time: number, now: number): Intl.DateTimeFormatOptions {
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
  return { day: 'numeric', month: 'short', year: isThisYear ? undefined : 'numeric' }
}

/** Formats the time of a message: the time of day, with the date unless that is today. */
export function formatMoment(time: Date, now = new Date()): string {
  if (time.toDateString() === now.toDateString()) return formatTime(time, { timeStyle: 'short' })
  const date = shortDate(time.getTime(), now.getTime())
  return formatTime(time, { ...date, hour: 'numeric', minute: '2-digit' })
}

/** Formats the exact time, for titles and tooltips. */
export function formatFullTime(iso: string): string {
  const time = Date.parse(iso)
  if (Number.isNaN(time)) return ''
  return formatTime(new Date(time), { dateStyle: 'medium', timeStyle: 'short' })
}
