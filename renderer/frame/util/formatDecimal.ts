import { i18n } from '../text/i18n.ts'

/** With the decimal sign of the active language, and no others: "1024.5". */
export function formatDecimal(value: number, mostPlaces: number, fewestPlaces = mostPlaces): string {
  return value.toLocaleString(i18n.locale, {
    minimumFractionDigits: fewestPlaces,
    maximumFractionDigits: mostPlaces,
    useGrouping: false,
  })
}
