/*
 * Builds the cost page from one stats object: a main figure with a chart, summary tiles, a
 * breakdown, a table and a dialog for a single model. The outer component picks between skeleton,
 * empty state and content. The content component then settles on one cost basis, and its parts
 * read amounts through that basis, so they agree on what counts as a cost. The charts get days or
 * weeks with the quiet ones handled, while the tiles and the table get the stats as they came.
 * Where the basis knows no total amount, the main figure and its chart show tokens.
 */
import { ChartSpline } from 'lucide-react'
import { useState } from 'react'
import type { CostDay, CostTotals, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { EmptyState } from '../../../frame/controls/EmptyState.tsx'
import { SegmentedTabs } from '../../../frame/controls/SegmentedTabs.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatDayLabel, formatStatsMoney, formatTokenCount } from '../../statistics/formatters.ts'
import { sumBy } from '../../statistics/sums.ts'
import { formatUsageShare } from '../../usageFormat.ts'
import { ProfileFilterMenu } from '../ProfileFilterMenu.tsx'
import { UsageBreakdownPanel } from './BreakdownBar.tsx'
import {
  buildCostSegments,
  buildTokenSegments,
  cacheHitRate,
  costPerMillionTokens,
} from './breakdownSegments.ts'
import type { ChartPoint } from './chartLayout.ts'
import { chartTitle } from './chartTitle.ts'
import { type CostBasis, listCostBases } from './costBasis.ts'
import { CostStatTile } from './CostStatTile.tsx'
import { groupIntoWeeks, isShownByWeeks } from './groupIntoWeeks.ts'
import { withQuietDays } from './withQuietDays.ts'
import { InfoPopoverButton } from '../../InfoPopoverButton.tsx'
import { ModelUsageDialog } from './ModelUsageDialog.tsx'
import { ProfileCostSkeleton } from './ProfileCostSkeleton.tsx'
import { providerColor } from './providerColor.ts'
import { UsageLineChart } from './UsageLineChart.tsx'
import { UsageTable } from './UsageTable.tsx'

type Props = {
  stats: ProfileCostStats | undefined
  loading: boolean
  locale: string
  /**
   * Only picks the subtitle, and only if there are no device names to show.
   */
  allDevices: boolean
  /** The names of the devices whose usage is shown. Undefined if these are all devices, or only this one. */
  deviceNames?: string | undefined
}

/** Shows the costs and tokens of the agents, by provider and model. */
export function ProfileCostView({ stats, loading, locale, allDevices, deviceNames }: Props) {
  if (loading) return <ProfileCostSkeleton />
  // Samples count as usage even when they carry no tokens, so the empty state needs all three
  // counts to be zero.
  if (!stats || stats.totals.tokens + stats.totals.estimatedSamples + stats.totals.observedSamples === 0) {
    return (
      <EmptyState
        icon={ChartSpline}
        title={t('No usage yet')}
        description={t('The tokens and costs of your agents will appear here.')}
        className="min-h-64"
      />
    )
  }
  return <Costs stats={stats} locale={locale} allDevices={allDevices} deviceNames={deviceNames} />
}

function Costs({
  stats,
  locale,
  allDevices,
  deviceNames,
}: Omit<Props, 'stats' | 'loading'> & { stats: ProfileCostStats }) {
  const bases = listCostBases(stats, locale)
  // Holds the id and not the basis itself, because the list of bases is built again on each
  // render.
  const [chosenBasis, setChosenBasis] = useState<string>()
  // Holds the key of a model. If new stats no longer contain that key, the lookup below finds
  // nothing and the dialog disappears without a call to onClose.
  const [openModel, setOpenModel] = useState<string>()
  // Prefers the user's choice while it is still in the list, then the first basis that knows an
  // amount for the totals, then the last one. A choice that has vanished is thus skipped without
  // being reset. The last step relies on the list having at least one entry.
  const basis =
    bases.find(({ id }) => id === chosenBasis) ??
    bases.find(({ amountOf }) => amountOf(stats.totals) !== undefined) ??
    bases.at(-1)!
  const { totals } = stats
  const amount = basis.amountOf(totals)
  // A total of 0 still counts as a cost. Only an undefined amount switches the main figure and its
  // chart to tokens.
  const measure = amount === undefined ? 'tokens' : 'cost'
  const byWeeks = isShownByWeeks(stats)
  // The number is the length of one entry in days, so it has to match the grouping: 7 after
  // grouping into weeks, otherwise 1. The result goes only to the main chart and the dialog. The
  // tiles keep the ungrouped days, because their average and their maximum are meant per day.
  const charted = byWeeks ? withQuietDays(groupIntoWeeks(stats), 7) : withQuietDays(stats, 1)
  return (
    <div className="flex flex-col gap-6">
      <header className="flex flex-wrap items-start justify-between gap-3">
        <div>
          <h1 className="flex items-center gap-1 text-lg font-semibold">
            {t('Costs')}
            <InfoPopoverButton label={t('About costs')}>
              <p>
                {t(
                  'Agents calculate the cost of a turn from the prices of their models. If you have a plan, you pay a different amount.',
                )}
              </p>
              <p>{t('Tokens of agents that report no cost count as tokens without a price.')}</p>
            </InfoPopoverButton>
          </h1>
          <p className="text-xs text-muted">
            {deviceNames || (allDevices ? t('On all your devices') : t('On this device'))}
          </p>
        </div>
        {bases.length > 1 && (
          <ProfileFilterMenu
            label={t('Type of cost')}
            value={basis.id}
            options={bases}
            onChange={setChosenBasis}
          />
        )}
      </header>
      <CostHero
        stats={{ ...stats, ...charted }}
        basis={basis}
        locale={locale}
        measure={measure}
        byWeeks={byWeeks}
      />
      <CostFigures stats={stats} basis={basis} locale={locale} />
      <UsageBreakdownPanel
        costSegments={totals.categoryCostUsd ? buildCostSegments(totals, amount, basis.isEstimate) : []}
        tokenSegments={buildTokenSegments(totals)}
        currency={basis.currency}
        locale={locale}
      />
      <UsageTable stats={stats} basis={basis} locale={locale} onOpenModel={setOpenModel} />
      <ModelUsageDialog
        model={stats.models.find(({ key }) => key === openModel)}
        stats={charted}
        byWeeks={byWeeks}
        totalCostAmount={amount ?? 0}
        basis={basis}
        locale={locale}
        onClose={() => setOpenModel(undefined)}
      />
    </div>
  )
}

type Measure = 'cost' | 'tokens'
type PartProps = { stats: ProfileCostStats; basis: CostBasis; locale: string }

function CostHero({
  stats,
  basis,
  locale,
  measure,
  byWeeks,
}: PartProps & { measure: Measure; byWeeks: boolean }) {
  // Stays at providers even when splitting isn't possible. Each use therefore checks canSplit as
  // well.
  const [split, setSplit] = useState<'providers' | 'total'>('providers')
  const { totals, providers, dayProviders } = stats
  // Leaves out the provider with an empty key and, when showing costs, those without an amount in
  // this basis. The legend and the chart lines both come from this list, so they show the same
  // providers.
  const named = providers.filter(
    ({ key, totals: ofProvider }) =>
      key !== '' && (measure === 'tokens' || basis.amountOf(ofProvider) !== undefined),
  )
  const series = named.map(({ key, label }) => ({ key, label }))
  // With a single provider its line would add nothing to the total, so the tabs, the legend and
  // the split need at least two.
  const canSplit = dayProviders !== undefined && series.length > 1
  const heading =
    measure === 'tokens' ? t('Tokens') : basis.isEstimate ? t('Estimated cost') : t('Billed cost')
  const value = measure === 'tokens' ? formatTokenCount(totals.tokens) : basis.formatCost(totals)
  return (
    <ContentSurface className="grid grid-cols-1 @min-[640px]:grid-cols-[1fr_2fr]">
      <section aria-label={heading} className="flex min-w-0 flex-col gap-1 p-4">
        <h2 className="text-xs font-medium text-muted">{heading}</h2>
        <p className="truncate text-3xl leading-10 font-semibold tabular-nums @min-[880px]:text-4xl">
          {value}
        </p>
        {measure === 'cost' && (
          <p className="text-xs text-muted">
            {t('for {count} tokens', { count: formatTokenCount(basis.coveredTokensOf(totals)) })}
          </p>
        )}
        {canSplit && split === 'providers' && (
          <ul className="mt-auto space-y-1.5 pt-4 text-xs">
            {named.map(({ key, label, totals: ofProvider }) => (
              <li key={key} className="flex items-center gap-2">
                <span
                  aria-hidden
                  className="size-2 shrink-0 rounded-full"
                  style={{ backgroundColor: providerColor(key) }}
                />
                <span className="min-w-0 flex-1 truncate text-muted">{label}</span>
                <span className="tabular-nums">
                  {measure === 'tokens' ? formatTokenCount(ofProvider.tokens) : basis.formatCost(ofProvider)}
                </span>
              </li>
            ))}
          </ul>
        )}
      </section>
      <section className="flex min-w-0 flex-col gap-3 border-separator p-4 @max-[640px]:border-t @min-[640px]:border-s">
        <header className="flex min-h-control items-center justify-between gap-3">
          <h2 className="text-sm font-medium">{chartTitle(measure, byWeeks)}</h2>
          {canSplit && (
            <SegmentedTabs
              ariaLabel={t('Lines in the chart')}
              shape="rounded"
              active={split}
              onChange={setSplit}
              tabs={[
                { id: 'providers', label: t('Providers') },
                { id: 'total', label: t('Total') },
              ]}
            />
          )}
        </header>
        <UsageLineChart
          points={chartPoints(stats, basis, measure, locale)}
          series={canSplit && split === 'providers' ? series : []}
          metric={measure}
          title={chartTitle(measure, byWeeks)}
          currency={basis.currency}
          locale={locale}
        />
      </section>
    </ContentSurface>
  )
}

/**
 * Turns each day or week into a chart point with a total, a text label and a value for each
 * provider. A missing value means unknown and a 0 means no usage, and the chart depends on that
 * difference.
 */
function chartPoints(
  { days, providers, dayProviders = [] }: ProfileCostStats,
  basis: CostBasis,
  measure: Measure,
  locale: string,
): ChartPoint[] {
  // Token counts are always known, so undefined can come only from the cost basis.
  const valueOf = (totals: CostTotals) => (measure === 'tokens' ? totals.tokens : basis.amountOf(totals))
  // Collects the provider values of one entry. With 100 tokens in total and listed providers at 60
  // and 40, a third provider gets 0. With 120 in total, 20 tokens are unaccounted for, so the
  // third provider gets no key.
  function splitOf({ day, totals }: CostDay): Record<string, number> {
    const told = dayProviders.filter((each) => each.day === day)
    // Hosts may leave out providers. If the listed ones add up to the whole day, the others had no usage.
    // Otherwise their usage is unknown.
    const isWhole = sumBy(told, (each) => each.totals.tokens) === totals.tokens
    // The check compares tokens even when costs are shown, since an amount may be missing while
    // the tokens are known.
    const others = isWhole
      ? providers.filter(({ key }) => !told.some(({ provider }) => provider === key))
      : []
    const values = told.map((each) => [each.provider, valueOf(each.totals)] as const)
    // A listed provider without an amount is dropped instead of set to 0, so that its line doesn't
    // claim it was free. The zeros can't overwrite listed values, because they cover only
    // providers that aren't listed.
    return Object.fromEntries([
      ...others.map(({ key }) => [key, 0] as const),
      ...values.flatMap(([key, value]) => (value === undefined ? [] : [[key, value] as const])),
    ])
  }
  return days.map((each) => {
    const { day, totals } = each
    // No tokens and no amount, or an amount of 0, is a known zero and stays on the line. An entry
    // with tokens but no price isn't quiet and keeps its undefined amount. Neither is an entry
    // with a cost but no tokens.
    const isQuiet = totals.tokens === 0 && !valueOf(totals)
    // Formats the zero directly, so that the label agrees with the amount of 0 below even where
    // the basis has no amount.
    const money = isQuiet ? formatStatsMoney(0, basis.currency, locale) : basis.formatCost(totals)
    return {
      day,
      amount: isQuiet ? 0 : valueOf(totals),
      label: `${formatDayLabel(day)}: ${measure === 'tokens' ? formatTokenCount(totals.tokens) : money}`,
      byProvider: splitOf(each),
    }
  })
}

/**
 * Shows six tiles whatever is known. Missing values become a dash, so the grid of up to six
 * columns stays full.
 */
function CostFigures({ stats, basis, locale }: PartProps) {
  const { totals, days } = stats
  const amount = basis.amountOf(totals)
  const money = (value: number | undefined) =>
    value === undefined ? '-' : formatStatsMoney(value, basis.currency, locale)
  // The assertions in the next two statements hold only because the days without an amount are
  // removed here.
  const priced = days.filter(({ totals: ofDay }) => basis.amountOf(ofDay) !== undefined)
  // The sort is stable, so of two equally expensive days the one that comes first in the list
  // wins. Without priced days this is undefined and the tile shows a dash.
  const dearest = priced.toSorted((a, b) => basis.amountOf(b.totals)! - basis.amountOf(a.totals)!)[0]
  // Divides by the priced days, not by all days. Days costing 6 and 2 next to one without a price
  // average 4. The length check avoids dividing by zero.
  const average =
    priced.length > 0 ? sumBy(priced, (day) => basis.amountOf(day.totals)!) / priced.length : undefined
  const hitRate = cacheHitRate(totals)
  // The full number for the title of a token tile, grouped in the way of the locale.
  const exact = (tokens: number) => tokens.toLocaleString(locale)
  return (
    <dl className="grid grid-cols-2 gap-2 @min-[480px]:grid-cols-3 @min-[880px]:grid-cols-6">
      <CostStatTile label={t('Average day')} value={money(average)} />
      <CostStatTile
        label={t('Most expensive day')}
        value={dearest ? basis.formatCost(dearest.totals) : '-'}
        title={dearest && formatDayLabel(dearest.day)}
      />
      <CostStatTile
        label={t('Per million tokens')}
        value={money(costPerMillionTokens(amount, basis.coveredTokensOf(totals)))}
      />
      <CostStatTile
        label={t('Tokens')}
        value={formatTokenCount(totals.tokens)}
        title={exact(totals.tokens)}
      />
      <CostStatTile
        label={t('From the cache')}
        value={hitRate === undefined ? '-' : formatUsageShare(hitRate)}
      />
      <CostStatTile
        label={t('Without a price')}
        value={formatTokenCount(totals.unpricedTokens)}
        title={exact(totals.unpricedTokens)}
      />
    </dl>
  )
}
