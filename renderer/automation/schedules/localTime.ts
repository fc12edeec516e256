import { i18n } from '../../frame/text/i18n.ts'

export const deviceTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'

/** The value of a date and time field: this device's time, to the minute. */
export function toDateTimeLocalValue(instant: number): string {
  return new Date(instant - new Date(instant).getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
}

/** Sunday first. */
export function weekdayShortNames(locale: string): string[] {
  const format = new Intl.DateTimeFormat(locale, { weekday: 'short' })
  return Array.from({ length: 7 }, (_, day) => format.format(new Date(2026, 0, 4 + day)))
}

export function formatDateTime(instant: string): string {
  return formatOf({ dateStyle: 'medium', timeStyle: 'short' }).format(new Date(instant))
}

/** "16:00" as the user's language writes it. */
export function formatTimeOfDay(time: string): string {
  return formatOf({ hour: 'numeric', minute: '2-digit', timeZone: 'UTC' }).format(
    new Date(`2026-01-01T${time}Z`),
  )
}

const formats = new Map<string, Intl.DateTimeFormat>()

function formatOf(options: Intl.DateTimeFormatOptions): Intl.DateTimeFormat {
  const key = `${i18n.locale} ${Object.keys(options).join()}`
  if (!formats.has(key)) formats.set(key, new Intl.DateTimeFormat(i18n.locale, options))
  return formats.get(key)!
}
