import { i18n } from '../text/i18n.ts'

/** Formats a number with the decimal separator of the active language, without grouping: "1024.5". */
export function formatDecimal(value: number, mostPlaces: number, fewestPlaces = mostPlaces): string {
  return value.toLocaleString(i18n.locale, {
    minimumFractionDigits: fewestPlaces,
    maximumFractionDigits: mostPlaces,
    useGrouping: false,
  })
}
