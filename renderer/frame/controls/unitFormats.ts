import { i18n } from '../text/i18n.ts'

export type TimeUnit = 'second' | 'minute' | 'hour' | 'day' | 'week'

const formats = new Map<string, Intl.NumberFormat>()
/**
 * Languages that need longer unit names, because the shortest ones are misleading. In Turkish, "3d" means
 * minutes and "3h" weeks, Ukrainian has single letters that nobody uses, and Japanese uses the English ones.
 */
const LONGER = ['ja', 'tr', 'uk']

/** Formats a number with the shortest common name of its unit, in the active language: "5m". */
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
