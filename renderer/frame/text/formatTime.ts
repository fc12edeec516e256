import { i18n } from './i18n.ts'

const formats = new Map<string, Intl.DateTimeFormat>()

/** As `toLocaleString`, which makes its format anew for each call: for a list, that takes longer than all the rest. */
export function formatTime(time: Date, options: Intl.DateTimeFormatOptions): string {
  // A format keeps the time zone in which it was made, and a notebook may travel.
  const key = JSON.stringify([i18n.locale, time.getTimezoneOffset(), options])
  let format = formats.get(key)
  if (!format) {
    format = new Intl.DateTimeFormat(i18n.locale, options)
    formats.set(key, format)
  }
  return format.format(time)
}
