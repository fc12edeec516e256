import { i18n } from './i18n.ts'

const formats = new Map<string, Intl.DateTimeFormat>()

/** Like `toLocaleString`, but with cached formats. Creating one per call would slow down long lists. */
export function formatTime(time: Date, options: Intl.DateTimeFormatOptions): string {
  // The time zone is part of the key, because a cached format keeps its time zone, but the user may travel.
  const key = JSON.stringify([i18n.locale, time.getTimezoneOffset(), options])
  let format = formats.get(key)
  if (!format) {
    format = new Intl.DateTimeFormat(i18n.locale, options)
    formats.set(key, format)
  }
  return format.format(time)
}
