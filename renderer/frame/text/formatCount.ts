import { i18n } from './i18n.ts'

let format: { locale: string; of: Intl.NumberFormat } | undefined

/** Formats a count as short as the language allows: "12.5K". */
export function formatCount(count: number): string {
  const { locale } = i18n
  // Cached, because creating a format takes longer than everything else that the callers render.
  if (format?.locale !== locale) {
    format = { locale, of: new Intl.NumberFormat(locale, { notation: 'compact', maximumFractionDigits: 1 }) }
  }
  return format.of.format(count)
}
