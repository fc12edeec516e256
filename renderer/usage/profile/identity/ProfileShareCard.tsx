/*
 * Draws a profile as a card of fixed width: identity and top provider above, the activity heatmap
 * in the middle and four figures below. Token figures may be missing, so the card first narrows
 * them to a usable value, and both the heatmap and the first two figures depend on that. The ref
 * reaches the outer surface, which lets the share dialog measure the card on screen.
 */
import type { Ref } from 'react'
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatTokenCount } from '../../statistics/formatters.ts'
import type { CoreStats, TokenStats } from '../../statistics/records.ts'
import { ActivityHeatmap } from '../activity/ActivityHeatmap.tsx'
import type { StatsMetric } from '../activity/ProfileHeadlineCard.tsx'
import { formatDayCount } from '../formatDayCount.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'
import { ProfileAvatar } from '../ProfileIdentityHeader.tsx'

/**
 * The share dialog passes these on unchanged, so a property added here must also be supplied by
 * whoever opens that dialog.
 */
export type ShareCardProps = {
  core: CoreStats
  tokens: TokenStats | undefined
  metric: StatsMetric
  window: StatsWindow
}

/**
 * An upper limit on heatmap cells. The slice counts from the end, so of 400 cells the first 35 are
 * dropped, while a shorter list is kept whole.
 */
const DAYS_THAT_FIT = 365

/** The profile as an image. It has a fixed size and shows everything without scrolling. */
export function ProfileShareCard({
  ref,
  core,
  tokens,
  metric,
  window,
}: ShareCardProps & { ref?: Ref<HTMLDivElement> }) {
  const { identity, totals, insights } = core
  // Tokens that were not passed and tokens marked as not available are treated alike. Both lead to
  // a dash in the figures instead of a zero, which would read as a real count.
  const known = tokens?.available ? tokens : undefined
  const { topProvider } = insights
  // Choosing the token metric is not enough: without usable token figures the heatmap falls back
  // to prompts, so the card still has activity to show.
  const heatmap = metric === 'tokens' && known ? known.tokenHeatmap : core.promptHeatmap
  return (
    <ContentSurface ref={ref} className="flex w-150 shrink-0 flex-col gap-5 p-6">
      <header className="flex items-center gap-3">
        <ProfileAvatar name={identity.name} color={identity.avatarColor} className="size-12" />
        <div className="min-w-0 flex-1">
          <p className="truncate text-xl font-semibold">{identity.name}</p>
          {identity.handle && <p className="truncate text-sm text-muted">@{identity.handle}</p>}
        </div>
        {topProvider && (
          <span className="flex items-center gap-1.5 text-sm text-muted">
            <AgentProviderIcon kind={topProvider.key} fallbackLabel={topProvider.label} />
            {topProvider.label}
          </span>
        )}
      </header>
      <div className="@container [&_.profile-heatmap]:overflow-x-hidden">
        <ActivityHeatmap heatmap={{ ...heatmap, cells: heatmap.cells.slice(-DAYS_THAT_FIT) }} />
      </div>
      <dl className="grid grid-cols-4 gap-2 border-t border-separator pt-5">
        <ShareCardStat
          value={known ? formatTokenCount(known.lifetimeTokens) : '-'}
          label={window === 'all' ? t('All-time tokens') : t('Tokens')}
        />
        <ShareCardStat value={known ? formatTokenCount(known.peakDayTokens) : '-'} label={t('Peak day')} />
        <ShareCardStat value={formatDayCount(totals.currentStreakDays)} label={t('Current streak')} />
        <ShareCardStat value={formatDayCount(totals.longestStreakDays)} label={t('Longest streak')} />
      </dl>
      <p className="text-center text-2xs tracking-[0.18em] text-muted uppercase">Quorvane</p>
    </ContentSurface>
  )
}

/**
 * The term comes before its value in the markup, as a description list requires, and the reversed
 * column puts the value on top visually. Long text is cut off instead of widening its quarter of
 * the grid.
 */
function ShareCardStat({ value, label }: { value: string; label: string }) {
  return (
    <div className="flex min-w-0 flex-col-reverse text-center">
      <dt className="truncate text-xs text-muted">{label}</dt>
      <dd className="truncate text-lg font-semibold tabular-nums">{value}</dd>
    </div>
  )
}
