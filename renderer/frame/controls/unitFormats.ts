import { i18n } from '../text/i18n.ts'

export type TimeUnit = 'second' | 'minute' | 'hour' | 'day' | 'week'

const formats = new Map<string, Intl.NumberFormat>()
/**
 * Languages whose shortest names mislead: in Turkish, "3d" are minutes and "3h" are weeks, Ukrainian has one letter each
 * that nobody writes, and Japanese takes English ones.
 */
const LONGER = ['ja', 'tr', 'uk']

/** A number with the shortest usual name of its unit, in the active language: "5m". */
export function formatUnit(value: number, unit: TimeUnit): string {
  const key = `${i18n.locale} ${unit}`
  let format = formats.get(key)
  if (!format) {
    const unitDisplay = LONGER.includes(i18n.locale) ? 'short' : 'narrow'
    format = new Intl.NumberFormat(i18n.locale, { style: 'unit', unit, unitDisplay })
    formats.set(key, format)
  }
  return format.format(value)
}
