/*
 * Draws amounts as a divided bar with a legend below it. UsageBreakdownPanel puts a bar for costs
 * and one for tokens on a shared surface and gives each its own formatter. The bar is hidden from
 * screen readers, so the legend repeats its figures as text and adds the shares, which are
 * otherwise visible only in the tooltips.
 */
import type { ReactNode } from 'react'
import { Tooltip } from '../../../frame/controls/Tooltip.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatStatsMoney, formatTokenCount } from '../../statistics/formatters.ts'
import { sumBy } from '../../statistics/sums.ts'
import { formatUsageShare } from '../../usageFormat.ts'
import type { BreakdownSegment } from './breakdownSegments.ts'

type BarProps = {
  label: string
  segments: readonly BreakdownSegment[]
  format: (value: number) => string
  aside?: ReactNode
}

export function BreakdownBar({ label, segments, format, aside }: BarProps) {
  // Values of zero or less are dropped before the sum, so the shares refer to what is drawn. The
  // values 6, 2 and 0 leave two parts with a total of 8, and shares of 0.75 and 0.25.
  const shown = segments.filter(({ value }) => value > 0)
  const total = sumBy(shown, ({ value }) => value)
  // Prevents a division by zero in the shares, and hides the heading and the aside together with
  // the empty bar.
  if (total <= 0) return null
  return (
    <div className="flex min-w-0 flex-col gap-2.5">
      <div className="flex min-h-6 items-center justify-between gap-2">
        <h3 className="text-sm font-medium">{label}</h3>
        {aside}
      </div>
      <div aria-hidden className="flex h-2 gap-0.5 overflow-hidden rounded-full">
        {shown.map(({ id, label: name, value, color }) => (
          <Tooltip
            key={id}
            delay={100}
            content={`${name} · ${format(value)} · ${formatUsageShare(value / total)}`}
          >
            <span
              tabIndex={-1}
              className="min-w-1 basis-0 outline-none"
              style={{ flexGrow: value, backgroundColor: color }}
            />
          </Tooltip>
        ))}
      </div>
      <div role="group" aria-label={label} className="flex flex-wrap gap-x-4 gap-y-1 text-xs">
        {shown.map(({ id, label: name, value, color }) => (
          <span key={id} className="flex items-center gap-1.5">
            <span aria-hidden className="size-2 rounded-xs" style={{ backgroundColor: color }} />
            <span className="text-muted">{name}</span>
            <span className="tabular-nums">{format(value)}</span>
            <span className="sr-only">, {formatUsageShare(value / total)}</span>
          </span>
        ))}
      </div>
    </div>
  )
}

type PanelProps = {
  costSegments: readonly BreakdownSegment[]
  tokenSegments: readonly BreakdownSegment[]
  currency: string
  /**
   * Used only for money. Token counts are formatted without it.
   */
  locale: string
  /**
   * Placed beside the heading of the cost bar, so it doesn't appear without cost segments.
   */
  costAside?: ReactNode
  className?: string
}

export function UsageBreakdownPanel(props: PanelProps) {
  const { costSegments, tokenSegments, currency, locale, costAside, className = '' } = props
  // A bar without values hides itself, but the surface around it would remain as an empty box.
  if (costSegments.length === 0 && tokenSegments.length === 0) return null
  // With only one list, no second column is set up, so the single bar gets the full width.
  const columns = costSegments.length > 0 && tokenSegments.length > 0 ? '@min-[640px]:grid-cols-2' : ''
  return (
    <ContentSurface className={`grid gap-x-8 gap-y-5 p-4 ${columns} ${className}`}>
      {costSegments.length > 0 && (
        <BreakdownBar
          label={t('Cost by type')}
          segments={costSegments}
          format={(value) => formatStatsMoney(value, currency, locale)}
          aside={costAside}
        />
      )}
      {tokenSegments.length > 0 && (
        <BreakdownBar label={t('Tokens by type')} segments={tokenSegments} format={formatTokenCount} />
      )}
    </ContentSurface>
  )
}
