import { i18n } from '../text/i18n.ts'

export type TimeUnit = 'second' | 'minute' | 'hour' | 'day' | 'week'

const formats = new Map<string, Intl.NumberFormat>()

/** A number with the shortest usual name of its unit, in the active language: "5m". */
export function formatUnit(value: number, unit: TimeUnit): string {
  const key = `${i18n.locale} ${unit}`
  let format = formats.get(key)
  if (!format) {
    // The shortest names are English letters in Japanese, which hardly saves room.
    const unitDisplay = i18n.locale === 'ja' ? 'short' : 'narrow'
    format = new Intl.NumberFormat(i18n.locale, { style: 'unit', unit, unitDisplay })
    formats.set(key, format)
  }
  return format.format(value)
}
