/*
 * Shows how readable a theme's colors are, in a collapsible table with a row for each color pair
 * and a column for each appearance. The ratios are computed at render from the palettes passed in,
 * so they follow the user's typing. A warning in the summary line makes a low ratio visible while
 * the table is closed.
 */
import { Check, ChevronRight, TriangleAlert } from 'lucide-react'
import type { ThemeFile } from '../../../contracts/settings/customTheme.ts'
import { t } from '../../../frame/text/t.ts'
import { formatDecimal } from '../../../frame/util/formatDecimal.ts'
import { MIN_CONTRAST_RATIO, paletteContrastRatios } from './paletteSlots.ts'

export function ThemeContrastTable({ theme }: { theme: ThemeFile }) {
  // Both calls return the same pairs in the same order. The table relies on that: it walks the
  // light list and takes the dark ratio at the same index.
  const light = paletteContrastRatios(theme.light, 'light')
  const dark = paletteContrastRatios(theme.dark, 'dark')
  // Null has to be ruled out first. JavaScript treats null as 0 in this comparison, so an
  // unfinished color would otherwise count as low contrast.
  const hasLow = [...light, ...dark].some(({ ratio }) => ratio !== null && ratio < MIN_CONTRAST_RATIO)
  return (
    <details className="group">
      <summary className="flex h-row list-none items-center gap-1.5 rounded-sm font-medium outline-focus focus-visible:outline-2">
        <ChevronRight aria-hidden className="size-3.5 text-muted transition-transform group-open:rotate-90" />
        {t('Contrast')}
        {hasLow && (
          <span className="ms-2 flex items-center gap-1 text-xs font-normal text-warning">
            <TriangleAlert aria-hidden className="size-3.5" />
            {t('Low contrast')}
          </span>
        )}
      </summary>
      <table className="my-2 w-full text-xs [&_th]:py-1 [&_th]:text-start [&_th]:font-normal">
        <caption className="sr-only">{t('Contrast')}</caption>
        <thead className="text-muted">
          <tr>
            <th scope="col">{t('Colour')}</th>
            <th scope="col">{t('Light')}</th>
            <th scope="col">{t('Dark')}</th>
          </tr>
        </thead>
        <tbody>
          {light.map(({ label, ratio }, index) => (
            <tr key={t(label)} className="border-t border-separator">
              <th scope="row">{t(label)}</th>
              <ContrastRatioCell value={ratio} />
              <ContrastRatioCell value={dark[index]?.ratio ?? null} />
            </tr>
          ))}
        </tbody>
      </table>
      <p className="text-xs text-muted">
        {t('Text is easy to read at {ratio}:1 or more.', { ratio: MIN_CONTRAST_RATIO })}
      </p>
      <p className="text-xs text-muted">{t('A dash means that a colour is missing or invalid.')}</p>
    </details>
  )
}

/**
 * Draws a dash for null. The limit itself passes: 4.5 gets the check mark, 4.4 the warning. The
 * icon is hidden from screen readers and color alone says nothing to them, so the verdict is
 * repeated as hidden text.
 */
function ContrastRatioCell({ value }: { value: number | null }) {
  if (value === null) return <td className="text-muted">—</td>
  const passes = value >= MIN_CONTRAST_RATIO
  const Icon = passes ? Check : TriangleAlert
  return (
    <td className={`tabular-nums ${passes ? 'text-success' : 'text-warning'}`}>
      <Icon aria-hidden className="me-1 inline size-3" />
      {formatDecimal(value, 2)}:1
      <span className="sr-only">{passes ? t('Enough contrast') : t('Low contrast')}</span>
    </td>
  )
}
