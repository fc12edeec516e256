import { formatTime } from '../text/formatTime.ts'
import { i18n } from '../text/i18n.ts'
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

/** How long ago a time was, as short as rows need it: "now", "5m", "3d", then the date. */
export function formatRelativeTime(iso: string, now = Date.now()): string {
  const time = Date.parse(iso)
  if (Number.isNaN(time)) return ''
  const distance = Math.abs(now - time)
  // Other machines' clocks are ahead by some minutes now and then.
  if (distance < MINUTE || (time > now && distance < 60 * MINUTE)) return t('now')
  if (distance >= LONGEST_AGE) return formatDate(time, now)
  const [unit, size] = UNITS.find(([, length]) => distance >= length)!
  const count = Math.floor(distance / size)
  if (time > now) return new Intl.RelativeTimeFormat(i18n.locale, { style: 'narrow' }).format(count, unit)
  return formatUnit(count, unit)
}

function formatDate(time: number, now: number): string {
  const isThisYear = new Date(time).getFullYear() === new Date(now).getFullYear()
  return formatTime(new Date(time), {
    day: 'numeric',
    month: 'short',
    year: isThisYear ? undefined : 'numeric',
  })
}

/** The exact time, for titles and tooltips. */
export function formatFullTime(iso: string): string {
  const time = Date.parse(iso)
  if (Number.isNaN(time)) return ''
  return formatTime(new Date(time), { dateStyle: 'medium', timeStyle: 'short' })
}
