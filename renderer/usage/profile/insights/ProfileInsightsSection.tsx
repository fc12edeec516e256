/*
 * Builds the insights part of the profile from the loaded statistics: recent activity cards, the
 * paged insights and a table of figures. Until the core statistics exist it shows placeholders of
 * a similar layout. The card, insight and row builders are called on each render and do the
 * calculating, while the components here only lay out what they return. The time window is passed
 * to the builders of the cards and the table, so both describe the same periods.
 */
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { buildUsageInsights } from '../../statistics/insights/buildUsageInsights.ts'
import type { CoreStats, EnvironmentSummary, TokenStats } from '../../statistics/records.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'
import { Skeleton } from '../Skeleton.tsx'
import { InsightPages } from './InsightPages.tsx'
import { buildRecentCards, type RecentCard } from './recentCards.ts'
import { buildStatRows, type StatRow } from './statRows.ts'
import { ToneChip } from './ToneChip.tsx'

type Props = {
  /**
   * Undefined counts as loading, even when the loading flag is false.
   */
  core: CoreStats | undefined
  /**
   * Optional apart from the core figures, so the section can be shown before or without token
   * counts.
   */
  tokens?: TokenStats | undefined
  envs?: readonly EnvironmentSummary[]
  window?: StatsWindow
  loading?: boolean
  className?: string
  skillsAvailable: boolean
}

export function ProfileInsightsSection({
  core,
  tokens,
  envs = [],
  window = 'all',
  loading = false,
  className = '',
  skillsAvailable,
}: Props) {
  // Called before the early return below, because hooks must run on each render in the same order.
  const locale = useActiveLocale()
  const heading = <h2 className="text-sm font-medium">{t('Insights')}</h2>
  if (loading || !core) {
    return (
      <section className={`flex flex-col gap-2 ${className}`}>
        {heading}
        <InsightsSkeleton />
      </section>
    )
  }
  // Highest priority first, which decides what lands on the first page. The sort is stable, so
  // insights of equal priority keep the order in which they were built.
  const insights = buildUsageInsights({ core, tokens, envs }).sort((a, b) => b.priority - a.priority)
  // Identifies the figures. When they change, the list returns to its first page.
  const contentKey = [
    window,
    core.scope,
    core.device.id,
    core.totals.totalPrompts,
    core.totals.totalThreads,
    tokens?.lifetimeTokens ?? 0,
    core.accounts.map(({ key, count }) => `${key}:${count}`).join(),
    insights.map(({ id }) => id).join('\0'),
  ].join('|')
  // The cards appear only if there is recent activity data, but the pages and the table do not
  // depend on it. The grids use container queries, so an ancestor has to be the container whose
  // width they follow.
  return (
    <section className={`flex flex-col gap-2 ${className}`}>
      <header className="flex items-baseline justify-between gap-3">
        {heading}
        {insights.length > 0 && (
          <span className="text-xs text-muted tabular-nums">
            {t('{count, plural, one {# insight} other {# insights}}', { count: insights.length })}
          </span>
        )}
      </header>
      {core.recent && (
        <div className="grid gap-2 @min-[560px]:grid-cols-3">
          {buildRecentCards(core, tokens, window).map((card) => (
            <ProfileRecentCard key={card.label} {...card} />
          ))}
        </div>
      )}
      <InsightPages insights={insights} contentKey={contentKey} />
      <StatTable rows={buildStatRows(core, tokens, window, { locale, skillsAvailable })} />
    </section>
  )
}

/**
 * The value is cut off when the card is narrow, so its full text is repeated as a tooltip.
 */
function ProfileRecentCard({ label, badge, value, sub }: RecentCard) {
  return (
    <ContentSurface className="flex min-w-0 flex-col gap-0.5 px-3 py-2.5">
      <div className="flex min-h-5 items-center justify-between gap-2">
        <span className="truncate text-xs font-medium text-muted">{label}</span>
        {badge && <ToneChip {...badge} />}
      </div>
      <span className="truncate text-lg font-semibold tabular-nums" title={value}>
        {value}
      </span>
      <span className="text-xs text-muted">{sub}</span>
    </ContentSurface>
  )
}

/**
 * Splits the rows into two lists, side by side in a wide container and stacked in a narrow one. A
 * separator line is drawn above the second list only when they are stacked. The label is the React
 * key of a row, so labels must differ within a column.
 */
function StatTable({ rows }: { rows: readonly StatRow[] }) {
  // Rounding up gives the first column the extra row: 15 rows become 8 and 7.
  const half = Math.ceil(rows.length / 2)
  return (
    <ContentSurface className="grid grid-cols-1 px-3 @min-[640px]:grid-cols-2 @min-[640px]:gap-x-8">
      {[rows.slice(0, half), rows.slice(half)].map((column, index) => (
        <dl key={index} className={`py-1.5 ${index > 0 ? '@max-[640px]:border-t border-separator' : ''}`}>
          {column.map((row) => (
            <ProfileStatRow key={row.label} {...row} />
          ))}
        </dl>
      ))}
    </ContentSurface>
  )
}

/**
 * Both texts are cut off on one line, so a long value cannot make a row taller than its
 * neighbours.
 */
function ProfileStatRow({ label, value }: StatRow) {
  return (
    <div className="flex min-h-row items-center justify-between gap-4 text-sm">
      <dt className="truncate text-muted">{label}</dt>
      <dd className="truncate tabular-nums">{value}</dd>
    </div>
  )
}

/**
 * Mirrors the three cards and the table, with the same grid breakpoints, so the content moves
 * little when it arrives. The columns of 7 and 6 rows match the 13 rows the table has without its
 * two optional ones. No placeholder stands for the paged insights, whose number is not known yet.
 */
function InsightsSkeleton() {
  return (
    <>
      <div className="grid gap-2 @min-[560px]:grid-cols-3">
        {[0, 1, 2].map((card) => (
          <ContentSurface key={card} className="space-y-2.5 px-3 py-3">
            <Skeleton className="h-3 w-16" />
            <Skeleton className="h-4 w-28" />
            <Skeleton className="h-3 w-24" />
          </ContentSurface>
        ))}
      </div>
      <ContentSurface className="grid grid-cols-1 px-3 @min-[640px]:grid-cols-2 @min-[640px]:gap-x-8">
        {[7, 6].map((rows) => (
          <div key={rows} className="py-1.5">
            {Array.from({ length: rows }, (_, row) => (
              <ProfileStatRowSkeleton key={row} />
            ))}
          </div>
        ))}
      </ContentSurface>
    </>
  )
}

/**
 * Uses the same minimum height as a real row, so that a column keeps its height when the figures
 * replace the placeholders.
 */
function ProfileStatRowSkeleton() {
  return (
    <div className="flex min-h-row items-center justify-between">
      <Skeleton className="h-3 w-24" />
      <Skeleton className="h-3 w-12" />
    </div>
  )
}
