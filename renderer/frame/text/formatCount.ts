import { i18n } from './i18n.ts'

let format: { locale: string; of: Intl.NumberFormat } | undefined

/** A count in as few letters as the language has for it: "12.5K". */
export function formatCount(count: number): string {
  const { locale } = i18n
  // To make a format takes longer than all else that its callers draw.
  if (format?.locale !== locale) {
    format = { locale, of: new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 }) }
  }
  return format.of.format(count)
}
