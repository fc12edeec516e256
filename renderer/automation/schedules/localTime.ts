import { formatTime } from '../../frame/text/formatTime.ts'

export const deviceTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone || 'UTC'

/** Returns the value for a date and time field: the device's local time, without seconds. */
export function toDateTimeLocalValue(instant: number): string {
  return new Date(instant - new Date(instant).getTimezoneOffset() * 60_000).toISOString().slice(0, 16)
}

/** Returns the short names of the weekdays, starting with Sunday. */
export function weekdayShortNames(locale: string): string[] {
  const format = new Intl.DateTimeFormat(locale, { weekday: 'short' })
  return Array.from({ length: 7 }, (_, day) => format.format(new Date(2026, 0, 4 + day)))
}

/** `getWeekInfo` is missing in TypeScript's types and in some browsers. */
type LocaleWithWeek = Intl.Locale & { getWeekInfo?: () => { firstDay: number } }

/** Sorts weekdays as in the locale's calendars: a French week starts on Monday, an American one on Sunday. */
export function inWeekOrder(days: readonly number[], locale: string): number[] {
  const firstDay = (new Intl.Locale(locale) as LocaleWithWeek).getWeekInfo?.().firstDay ?? 0
  const place = (day: number) => (day - firstDay + 7) % 7
  return days.toSorted((one, other) => place(one) - place(other))
}

export function formatDateTime(instant: string): string {
  return formatTime(new Date(instant), { dateStyle: 'medium', timeStyle: 'short' })
}

/** Formats a time such as "16:00" in the user's language. */
export function formatTimeOfDay(time: string): string {
  return formatTime(new Date(`2026-01-01T${time}Z`), {
    hour: 'numeric',
    minute: '2-digit',
    timeZone: 'UTC',
  })
}
