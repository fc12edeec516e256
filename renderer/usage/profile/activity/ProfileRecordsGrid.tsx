/*
 * Shows tiles for the peak day, the longest task and the streaks, and below them a note that names
 * the providers without token counts. The peak comes from the token statistics and the rest from
 * the core totals, so the tiles can fill in at different times. A skeleton means that a figure is
 * awaited, and a dash that it isn't available.
 */
import type { ReactNode } from 'react'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatDayLabel, formatDurationMs, formatTokenCount } from '../../statistics/formatters.ts'
import type { CoreStats, TokenStats } from '../../statistics/records.ts'
import { formatDayCount } from '../formatDayCount.ts'
import { Skeleton } from '../Skeleton.tsx'

type Props = {
  core: CoreStats | undefined
  coreLoading: boolean
  tokens: TokenStats | undefined
  tokensLoading: boolean
  streaksAvailable: boolean
  peakAvailable: boolean
}

export function ProfileRecordsGrid({
  core,
  coreLoading,
  tokens,
  tokensLoading,
  streaksAvailable,
  peakAvailable,
}: Props) {
  // Drops the totals during any core load, even if old ones are still passed in. The core tiles
  // then return to skeletons, whereas the headline card keeps showing totals it already has.
  const totals = coreLoading ? undefined : core?.totals
  const waiting = <Skeleton className="h-5 w-16" />
  // A dash keeps an unavailable streak apart from a real streak of 0 days.
  const streak = (days: number) => (streaksAvailable ? formatDayCount(days) : '-')
  // If this is true, tokens is defined. TypeScript follows that through the constant, so the tile
  // can read the peak without another check.
  const hasPeak = tokens?.available && peakAvailable
  const silent = tokens?.unavailableProviders ?? []
  return (
    <section aria-label={t('Records')}>
      <div className="grid grid-cols-2 gap-2 @min-[640px]:grid-cols-4">
        <ProfileRecordTile
          label={t('Peak day')}
          sub={peakAvailable && tokens?.peakDay ? formatDayLabel(tokens.peakDay) : undefined}
          value={tokensLoading && !tokens ? waiting : hasPeak ? formatTokenCount(tokens.peakDayTokens) : '-'}
        />
        <ProfileRecordTile
          label={t('Longest task')}
          value={totals ? formatDurationMs(totals.longestTaskMs) : waiting}
        />
        <ProfileRecordTile
          label={t('Current streak')}
          value={totals ? streak(totals.currentStreakDays) : waiting}
        />
        <ProfileRecordTile
          label={t('Longest streak')}
          value={totals ? streak(totals.longestStreakDays) : waiting}
        />
      </div>
      {tokens && silent.length > 0 && (
        <p className="mt-2 text-xs text-muted">
          {t('No token counts from {unavailableLabels}', {
            unavailableLabels: silent.map((id) => providerLabel(id, core)).join(', '),
          })}
        </p>
      )}
    </section>
  )
}

function ProfileRecordTile({
  label,
  sub,
  value,
}: {
  label: string
  sub?: string | undefined
  value: ReactNode
}) {
  return (
    <ContentSurface className="min-w-0 px-3 py-2.5">
      <div className="flex items-baseline justify-between gap-2 text-xs text-muted">
        <span className="truncate">{label}</span>
        {sub && <span className="shrink-0">{sub}</span>}
      </div>
      <div className="flex h-7 items-center text-xl font-semibold tabular-nums">{value}</div>
    </ContentSurface>
  )
}

/**
 * Returns a provider's name. Providers without prompts are missing in the statistics, so their name is
 * derived from the id.
 */
function providerLabel(id: string, core: CoreStats | undefined): string {
  // The name from the statistics wins, because the derived one can only guess at capitals.
  const known = core?.providers.find(({ key }) => key === id)
  if (known) return known.label
  // Splits at hyphens, underscores and colons, so "my-agent_cli" becomes "My Agent Cli". The
  // filter removes the empty parts that a separator at the start or end leaves behind.
  const words = id.split(/[-_:]+/).filter(Boolean)
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1)).join(' ')
}
