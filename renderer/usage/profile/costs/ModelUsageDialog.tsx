/*
 * Shows the usage of one model in a modal: its figures, a chart over time and a breakdown. The
 * outer component owns the frame and decides whether there is anything to show, and the inner one
 * derives the figures from the model's totals through the chosen cost basis. If that basis gives
 * no amount for the model, the chart and its heading switch from cost to tokens.
 */
import { AgentProviderIcon } from '../../../agents/icon/AgentProviderIcon.tsx'
import type { CostBucket, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { formatStatsMoney, formatTokenCount } from '../../statistics/formatters.ts'
import { formatUsageShare } from '../../usageFormat.ts'
import { UsageBreakdownPanel } from './BreakdownBar.tsx'
import {
  buildCostSegments,
  buildTokenSegments,
  cacheHitRate,
  costPerMillionTokens,
} from './breakdownSegments.ts'
import { chartTitle } from './chartTitle.ts'
import type { CostBasis } from './costBasis.ts'
import { CostStatTile } from './CostStatTile.tsx'
import { buildModelPoints } from './modelDays.ts'
import { modelProviderKind } from './providerColor.ts'
import { UsageLineChart } from './UsageLineChart.tsx'

type Props = {
  model: CostBucket | undefined
  /**
   * These may be days or weeks and feed only the chart. The figures come from the totals of the
   * model itself.
   */
  stats: Pick<ProfileCostStats, 'days' | 'dayModels'>
  /** Whether each entry in `days` is the sum of a week. */
  byWeeks: boolean
  /**
   * The divisor for the share of the model: 3 out of 12 gives 0.25. At 0 the share is left out,
   * which also avoids a division by zero.
   */
  totalCostAmount: number
  basis: CostBasis
  locale: string
  onClose: () => void
}

/**
 * There is no open flag. The dialog is open as long as a model is passed, so the parent has to
 * clear the model in onClose, or the modal stays.
 */
export function ModelUsageDialog({ model, onClose, ...props }: Props) {
  if (!model) return null
  // An empty label also falls back to the placeholder, so the modal keeps an accessible name.
  const title = model.label || t('Not available')
  const provider = modelProviderKind(model.key)
  return (
    <Modal
      isOpen
      aria-label={title}
      className="max-w-170"
      size="lg"
      onOpenChange={(isOpen) => isOpen || onClose()}
      title={
        <span className="flex min-w-0 items-center gap-2">
          {provider && <AgentProviderIcon kind={provider} fallbackLabel={title} />}
          <span className="truncate">{title}</span>
        </span>
      }
    >
      <ModelUsage model={model} {...props} />
    </Modal>
  )
}

function ModelUsage({
  model,
  stats,
  byWeeks,
  totalCostAmount,
  basis,
  locale,
}: Omit<Props, 'onClose'> & { model: CostBucket }) {
  const { totals } = model
  const { currency, isEstimate } = basis
  const amount = basis.amountOf(totals)
  // Only a missing amount switches to tokens. An amount of 0 is a known cost and is still charted
  // as money.
  const inTokens = amount === undefined
  // Uses the tokens this basis covers instead of all tokens, so the amount and the count describe
  // the same usage. An undefined result drops the tile.
  const perMillion = costPerMillionTokens(amount, basis.coveredTokensOf(totals))
  const hitRate = cacheHitRate(totals)
  const title = chartTitle(inTokens ? 'tokens' : 'cost', byWeeks)
  // Without entries for this model the whole chart section is left out, instead of showing an
  // empty chart.
  const hasDays = stats.dayModels?.some((day) => day.model === model.key)
  return (
    <div className="@container flex flex-col gap-3">
      {amount !== undefined && totalCostAmount > 0 && (
        <p className="text-xs text-muted">
          {t('{share} of the total cost', { share: formatUsageShare(amount / totalCostAmount) })}
        </p>
      )}
      <dl className="grid grid-cols-2 gap-2 @min-[480px]:grid-cols-4">
        <CostStatTile label={t('Cost')} value={basis.formatCost(totals)} />
        <CostStatTile label={t('Tokens')} value={formatTokenCount(totals.tokens)} />
        {perMillion !== undefined && (
          <CostStatTile
            label={t('Per million tokens')}
            value={formatStatsMoney(perMillion, currency, locale)}
          />
        )}
        {hitRate !== undefined && (
          <CostStatTile label={t('From the cache')} value={formatUsageShare(hitRate)} />
        )}
      </dl>
      {hasDays && (
        <ContentSurface className="flex flex-col gap-3 p-4">
          <header className="flex items-baseline justify-between gap-3">
            <h3 className="text-sm font-medium">{title}</h3>
            {inTokens && (
              <span className="text-xs text-muted">{t('No prices are known, so tokens are shown')}</span>
            )}
          </header>
          <UsageLineChart
            points={buildModelPoints(model.key, stats, basis, { inTokens, locale })}
            metric={inTokens ? 'tokens' : 'cost'}
            title={title}
            currency={currency}
            locale={locale}
          />
        </ContentSurface>
      )}
      <UsageBreakdownPanel
        costSegments={buildCostSegments(totals, amount, isEstimate)}
        tokenSegments={buildTokenSegments(totals)}
        currency={currency}
        locale={locale}
      />
      {totals.unpricedTokens > 0 && (
        <p className="text-xs text-muted">
          {t('{count} tokens have no price', { count: formatTokenCount(totals.unpricedTokens) })}
        </p>
      )}
    </div>
  )
}
