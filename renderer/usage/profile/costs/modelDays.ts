import type { CostTotals, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { formatStatsMoney, formatTokenCount } from '../../statistics/formatters.ts'
import type { ChartPoint } from './chartLayout.ts'
import type { CostBasis } from './costBasis.ts'

type Basis = Pick<CostBasis, 'amountOf' | 'formatCost' | 'currency'>

/** Returns one model's usage per day or week, as a cost, or in tokens if the model has no price. */
export function buildModelPoints(
  modelKey: string,
  { days, dayModels = [] }: Pick<ProfileCostStats, 'days' | 'dayModels'>,
  { amountOf, formatCost, currency }: Basis,
  { inTokens, locale }: { inTokens: boolean; locale: string },
): ChartPoint[] {
  const ofModel = new Map<string, CostTotals>()
  const tokensTold = new Map<string, number>()
  for (const { day, model, totals } of dayModels) {
    tokensTold.set(day, (tokensTold.get(day) ?? 0) + totals.tokens)
    if (model === modelKey) ofModel.set(day, totals)
  }
  return days.map(({ day, totals: { tokens } }) => {
    const totals = ofModel.get(day)
    const point = (amount: number | undefined, value: string): ChartPoint => ({
      day,
      amount,
      label: `${day}: ${value}`,
    })
    if (totals && inTokens) return point(totals.tokens, formatTokenCount(totals.tokens))
    if (totals) return point(amountOf(totals), formatCost(totals))
    // Hosts may leave out models. If the listed ones add up to the whole day, this one had no usage.
    // Otherwise its usage is unknown.
    const isWhole = tokens === 0 || tokensTold.get(day) === tokens
    if (!isWhole) return point(undefined, t('Not available'))
    return point(0, inTokens ? '0' : formatStatsMoney(0, currency, locale))
  })
}
