/*
 * Shows the prompt and token figures, one large and one small, beside a heatmap of daily activity.
 * Both halves get the same props and decide separately what they can show, so the card is useful
 * when only the core or only the token statistics are there. The parent owns the metric, and the
 * tabs only report a new one through onMetricChange. Figures that are still awaited appear as
 * skeletons.
 */
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatDayLabel, formatTokenCount } from '../../statistics/formatters.ts'
import type { CoreStats, TokenStats } from '../../statistics/records.ts'
import type { StatsWindow } from '../loading/useProfileStats.ts'
import { Skeleton } from '../Skeleton.tsx'
import { ActivityHeatmap, ActivityHeatmapSkeleton } from './ActivityHeatmap.tsx'

export type StatsMetric = 'prompts' | 'tokens'

type Props = {
  core: CoreStats | undefined
  coreLoading?: boolean
  tokens: TokenStats | undefined
  tokensLoading: boolean
  window?: StatsWindow
  metric: StatsMetric
  /**
   * Whether to show the tokens first while they are loading. Set this to false once the user has chosen a
   * metric.
   */
  defaultToTokensWhileLoading?: boolean
  onMetricChange: (metric: StatsMetric) => void
  /**
   * If this is false, the line under the large figure shows the number of threads instead of the
   * peak day.
   */
  peakAvailable?: boolean
}

/** Shows the most important figure, and next to it a heatmap of the days on which it is based. */
export function ProfileHeadlineCard(props: Props) {
  return (
    <ContentSurface className="grid grid-cols-1 @min-[640px]:grid-cols-[1fr_2fr]">
      <HeadlineFigures {...props} />
      <HeadlineHeatmap {...props} />
    </ContentSurface>
  )
}

function HeadlineFigures({
  core,
  coreLoading = false,
  tokens,
  tokensLoading,
  window = 'all',
  metric,
  defaultToTokensWhileLoading = true,
  peakAvailable = true,
}: Props) {
  const locale = useActiveLocale()
  const totals = core?.totals
  // Loading counts as waiting only if there is nothing to show yet. Token statistics that are
  // still passed in during a refresh stay visible.
  const awaitsTokens = tokensLoading && !tokens
  const awaitsCore = coreLoading && !totals
  // Tokens can take the first place before the metric says so. ProfileSettings passes prompts
  // until token counts are available, so without the second condition the two figures would swap
  // places when the tokens arrive.
  const tokensFirst = metric === 'tokens' || (defaultToTokensWhileLoading && awaitsTokens)

  // The value has three states: undefined draws a skeleton, a dash means that loading has ended
  // without token counts, and anything else is the formatted count.
  const tokenFigure = {
    heading: window === 'all' ? t('All-time tokens') : t('Tokens'),
    value: awaitsTokens ? undefined : tokens?.available ? formatTokenCount(tokens.lifetimeTokens) : '-',
  }
  // Prompts have no dash. Without totals the value is undefined and the skeleton stays, so a
  // failed load has to be handled further up, as ProfileSettings does with its error message.
  const promptFigure = {
    heading: t('Prompts'),
    value: totals && !awaitsCore ? totals.totalPrompts.toLocaleString(locale) : undefined,
  }
  // The first figure is the large one and also names the section. The second goes below the
  // separator.
  const [first, second] = tokensFirst ? [tokenFigure, promptFigure] : [promptFigure, tokenFigure]
  return (
    <section aria-label={first.heading} className="flex min-w-0 flex-col p-4">
      <h2 className="text-xs font-medium text-muted">{first.heading}</h2>
      <div className="mt-1 text-3xl leading-10 font-semibold tabular-nums @min-[880px]:text-4xl">
        {first.value ?? <Skeleton className="my-1 h-8 w-28" />}
      </div>
      <p className="mb-4 min-h-4.5 text-xs text-muted">
        {tokensFirst && tokens?.peakDay && peakAvailable
          ? t('Peak day: {tokens} · {day}', {
              tokens: formatTokenCount(tokens.peakDayTokens),
              day: formatDayLabel(tokens.peakDay),
            })
          : totals
            ? t('Threads: {count}', { count: totals.totalThreads.toLocaleString(locale) })
            : awaitsCore && awaitsTokens && <Skeleton className="h-3 w-32" />}
      </p>
      <dl className="mt-auto border-t border-separator pt-3">
        <dt className="text-xs text-muted">{second.heading}</dt>
        <dd className="text-xl font-semibold tabular-nums">
          {second.value ?? <Skeleton className="my-1 h-5 w-16" />}
        </dd>
      </dl>
    </section>
  )
}

function HeadlineHeatmap({
  core,
  coreLoading = false,
  tokens,
  window = 'all',
  metric,
  onMetricChange,
}: Props) {
  // Stays undefined unless tokens are both chosen and available. The caption depends on this value
  // and not on the metric, so it says "Prompts per day" whenever the prompt heatmap is drawn
  // instead.
  const tokenHeatmap = metric === 'tokens' && tokens?.available ? tokens.tokenHeatmap : undefined
  // Token cells can be shown before the core statistics arrive only if those aren't loading. While
  // they load for the first time, the skeleton is drawn even if this has a value.
  const heatmap = tokenHeatmap ?? core?.promptHeatmap
  return (
    <section
      aria-label={t('Activity')}
      className="flex min-w-0 flex-col gap-3 border-separator p-4 @max-[640px]:border-t @min-[640px]:border-s"
    >
      <header className="flex flex-wrap items-start justify-between gap-3">
        <div>
          <h2 className="text-sm font-medium">{t('Activity')}</h2>
          <p className="text-xs text-muted">{tokenHeatmap ? t('Tokens per day') : t('Prompts per day')}</p>
        </div>
        <SegmentedTabs<StatsMetric>
          ariaLabel={t('Show activity by')}
          shape="rounded"
          equalWidth
          className="min-w-37.5"
          active={metric}
          onChange={onMetricChange}
          tabs={[
            { id: 'prompts', label: t('Prompts') },
            { id: 'tokens', label: t('Tokens'), disabled: !tokens?.available },
          ]}
        />
      </header>
      <div className="mt-auto">
        {heatmap && !(coreLoading && !core) ? (
          <ActivityHeatmap heatmap={heatmap} />
        ) : (
          <ActivityHeatmapSkeleton window={window} />
        )}
      </div>
    </section>
  )
}
