/*
 * Draws a titled list of entries, each with a value, a percentage and a bar. The component picks
 * one of three states in order: loading, empty, or the entries up to a limit. Values are formatted
 * here and passed to the rows as text, so the same list can show plain counts or tokens. Token
 * shares are first converted to the common entry form by the helper at the end.
 */
import type { ReactNode } from 'react'
import type { ProviderTokenShare, ShareEntry } from '../../../contracts/records/usage/profile.ts'
import { formatDecimal } from '../../../frame/util/formatDecimal.ts'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { Skeleton } from '../Skeleton.tsx'
import { EMPTY_LIST, ProfileSection } from './ProfileSection.tsx'

type Props = {
  title: string
  caption?: string | undefined
  entries: readonly ShareEntry[]
  /**
   * Entries beyond the limit are left out without a summary row, so the visible percentages may
   * add up to less than 100. The caller decides the order, since the list is not sorted here.
   */
  limit?: number
  /**
   * Takes precedence over the entries: placeholders replace rows that are already there.
   */
  loading?: boolean
  loadingRows?: number
  emptyText?: string
  footer?: ReactNode
  /**
   * Replaces the default format, which only adds the digit grouping of the locale.
   */
  formatValue?: ((count: number) => string) | undefined
}

export function ShareBarList({
  title,
  caption,
  entries,
  limit = 6,
  loading = false,
  loadingRows = 4,
  emptyText,
  footer,
  formatValue,
}: Props) {
  const locale = useActiveLocale()
  const format = formatValue ?? ((count: number) => count.toLocaleString(locale))
  return (
    <ProfileSection title={title} caption={caption}>
      <ContentSurface className="flex flex-col">
        {loading ? (
          <div className="space-y-3 p-3">
            {Array.from({ length: loadingRows }, (_, row) => (
              <div key={row} className="space-y-2">
                <div className="flex justify-between">
                  <Skeleton className="h-3 w-24" />
                  <Skeleton className="h-3 w-12" />
                </div>
                <Skeleton className="h-1 w-full" />
              </div>
            ))}
          </div>
        ) : entries.length === 0 ? (
          <p className={EMPTY_LIST}>{emptyText ?? t('No data yet')}</p>
        ) : (
          <ul className="space-y-3 p-3">
            {entries.slice(0, limit).map((entry) => (
              <ShareBarRow key={entry.key} entry={entry} value={format(entry.count)} />
            ))}
          </ul>
        )}
      </ContentSurface>
      {footer}
    </ProfileSection>
  )
}

/** The limits of a bar's width. Even the smallest share stays visible. */
const [LEAST_PERCENT, MOST_PERCENT] = [2, 100]

/**
 * The percentage column has a fixed width and aligned digits, so the numbers line up from row to
 * row.
 */
function ShareBarRow({ entry: { label, percent }, value }: { entry: ShareEntry; value: string }) {
  // Limits only the bar, while the text still uses the real percentage. A share of 0.3 gets a bar
  // of 2%, and 104 would be drawn as 100%. A share of 0 also gets the 2% bar.
  const width = Math.min(MOST_PERCENT, Math.max(LEAST_PERCENT, percent))
  return (
    <li className="space-y-1.5 text-sm">
      <div className="flex items-baseline gap-3">
        <span className="min-w-0 flex-1 truncate" title={label}>
          {label}
        </span>
        <span className="text-muted tabular-nums">{value}</span>
        <span className="w-12 text-end tabular-nums">{formatDecimal(percent, 1, 0)}%</span>
      </div>
      <div className="h-1 overflow-hidden rounded-full bg-default-soft-hover">
        <div className="h-full rounded-full bg-foreground/70" style={{ width: `${width}%` }} />
      </div>
    </li>
  )
}

/**
 * Tokens take the place of the count, so a formatter given to the list receives a number of
 * tokens. The provider becomes the row's key and must therefore be unique in the list.
 */
export const tokenShareEntry = ({ provider, label, tokens, percent }: ProviderTokenShare): ShareEntry => ({
  key: provider,
  label,
  count: tokens,
  percent,
})
