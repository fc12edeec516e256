import { formatTime } from '../../frame/text/formatTime.ts'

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

/** TypeScript doesn't know it, nor do all browsers. */
type LocaleWithWeek = Intl.Locale & { getWeekInfo?: () => { firstDay: number } }

/** As calendars in that language have them: the French week begins on Monday, the American one on Sunday. */
export function inWeekOrder(days: readonly number[], locale: string): number[] {
  const firstDay = (new Intl.Locale(locale) as LocaleWithWeek).getWeekInfo?.().firstDay ?? 0
  const place = (day: number) => (day - firstDay + 7) % 7
  return days.toSorted((one, other) => place(one) - place(other))
}

export function formatDateTime(instant: string): string {
  return formatTime(new Date(instant), { dateStyle: 'medium', timeStyle: 'short' })
}

/** "16:00" as the user's language writes it. */
export function formatTimeOfDay(time: string): string {
  return formatTime(new Date(`2026-01-01T${time}Z`), {
    hour: 'numeric',
    minute: '2-digit',
    timeZone: 'UTC',
  })
}
