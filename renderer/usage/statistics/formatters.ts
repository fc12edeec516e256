/*
 * Turns raw statistics into short display texts. Token counts and durations that aren't positive
 * finite numbers give a fixed text, and unreadable days come back as they are. Most functions that
 * need a locale take it from the caller, but the day label reads the app's current one.
 */
import { formatUnit } from '../../frame/controls/unitFormats.ts'
import { i18n } from '../../frame/text/i18n.ts'
import { formatDecimal } from '../../frame/util/formatDecimal.ts'

/* Formats for numbers, money, times and days on the profile page. */

const SCALES = [
  [1e12, 'T'],
  [1e9, 'B'],
  [1e6, 'M'],
  [1e3, 'K'],
] as const

/** Formats a number such as "123K" or "2.5B". */
export function formatTokenCount(tokens: number): string {
  if (!Number.isFinite(tokens) || tokens <= 0) return '0'
  // The scales run from largest to smallest, so the first match is the largest unit that fits.
  // Below 1,000 nothing matches and `size` is undefined.
  const [size, unit] = SCALES.find(([least]) => tokens >= least) ?? []
  if (!size) return String(Math.round(tokens))
  const scaled = tokens / size
  // Three-digit results lose their decimals: 1,500 gives 1.5K, but 123,400 gives 123K.
  return `${formatDecimal(scaled, scaled >= 100 ? 0 : 1, 0)}${unit}`
}

const MAX_SMALL_DIGITS = 5

export function formatStatsMoney(amount: number, currency: string, locale: string): string {
  // Under one cent, the usual two decimals of a currency would show 0.001234 as zero, so
  // significant digits are limited instead.
  const isSmall = amount > 0 && amount < 0.01
  const digits = isSmall ? { maximumSignificantDigits: MAX_SMALL_DIGITS } : {}
  // The currency comes from agents and paired hosts. `Intl.NumberFormat` throws for anything but three
  // letters.
  if (!/^[a-z]{3}$/i.test(currency))
    return `${new Intl.NumberFormat(locale, digits).format(amount)} ${currency}`.trim()
  return new Intl.NumberFormat(locale, { style: 'currency', currency, ...digits }).format(amount)
}

/** Formats a duration such as "1h 5m", "3m 20s" or "8s". */
export function formatDurationMs(ms: number): string {
  if (!Number.isFinite(ms) || ms <= 0) return '-'
  // Rounding must come before the split, or a part could show 60. 3,599,500 ms becomes 3,600
  // seconds, which gives 1h 0m.
  const total = Math.round(ms / 1000)
  const [hours, minutes, seconds] = [Math.floor(total / 3600), Math.floor((total % 3600) / 60), total % 60]
  if (hours > 0) return `${formatUnit(hours, 'hour')} ${formatUnit(minutes, 'minute')}`
  const rest = formatUnit(seconds, 'second')
  return minutes > 0 ? `${formatUnit(minutes, 'minute')} ${rest}` : rest
}

/** Formats a calendar day without shifting it to the reader's time zone. */
export function formatDayLabel(day: string): string {
  const date = readDay(day)
  return date
    ? date.toLocaleDateString(i18n.locale, { month: 'short', day: 'numeric', timeZone: 'UTC' })
    : day
}

export function formatWeekdayName(day: string, locale: string): string {
  const date = readDay(day)
  return date ? date.toLocaleDateString(locale, { weekday: 'long', timeZone: 'UTC' }) : day
}

/**
 * Returns midnight UTC, so callers must also format in UTC to get the same day. A part that is
 * zero, missing or not a number gives `undefined`, as in 2025-00-03.
 */
function readDay(text: string): Date | undefined {
  const [year, month, day] = text.split('-').map(Number)
  return year && month && day ? new Date(Date.UTC(year, month - 1, day)) : undefined
}

export function formatHourLabel(hour: number, locale: string): string {
  // The date is only a carrier for the hour. It is built and formatted in local time, so the hour
  // doesn't shift.
  return new Date(2000, 0, 1, hour).toLocaleTimeString(locale, { hour: 'numeric' })
}

export function formatMinutesText(minutes: number, locale: string): string {
  // Hours start at 120 minutes: 90 stays in minutes, while 150 becomes 2.5 hours.
  return minutes < 120 ? formatAmount(minutes, 'minute', locale) : formatAmount(minutes / 60, 'hour', locale)
}

export function formatSecondsText(seconds: number, locale: string): string {
  if (seconds < 60) return formatAmount(seconds, 'second', locale)
  // Whole minutes only: 89 / 60 is about 1.48 and gives 1 minute.
  return formatMinutesText(Math.max(1, Math.round(seconds / 60)), locale)
}

function formatAmount(value: number, unit: 'second' | 'minute' | 'hour', locale: string): string {
  const format = { style: 'unit', unit, unitDisplay: 'short', maximumFractionDigits: 1 } as const
  return new Intl.NumberFormat(locale, format).format(value)
}

/** Returns the initials for an avatar without a picture. */
export function profileInitials(name: string): string {
  // Words become arrays of code points, so that taking a first character can't cut a surrogate
  // pair in half. A blank name leaves no words.
  const words = name
    .split(/\s+/)
    .filter(Boolean)
    .map((word) => Array.from(word))
  const [first, last] = [words[0], words.at(-1)]
  if (!first || !last) return '?'
  // A single word gives its first two characters. Otherwise the middle words are skipped, so Ada
  // de Lovelace gives AL.
  const initials = words.length === 1 ? first.slice(0, 2) : [first[0], last[0]]
  return initials.join('').toUpperCase()
}
