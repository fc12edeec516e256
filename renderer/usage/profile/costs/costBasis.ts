import type { CostTotals, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { formatStatsMoney } from '../../statistics/formatters.ts'

/** A way to measure costs: estimated from prices, or billed in one currency. */
export type CostBasis = {
  id: string
  label: string
  isEstimate: boolean
  currency: string
  /** Returns the cost as measured in this way, or undefined if it is unknown. */
  amountOf: (totals: CostTotals) => number | undefined
  /** The number of tokens whose cost `amountOf` includes. */
  coveredTokensOf: (totals: CostTotals) => number
  formatCost: (totals: CostTotals) => string
}

/** Returns the available ways to measure these costs, with bills first. */
export function listCostBases({ totals }: ProfileCostStats, locale: string): CostBasis[] {
  const basis = (parts: Omit<CostBasis, 'formatCost'>): CostBasis => ({
    ...parts,
    formatCost(record) {
      const amount = parts.amountOf(record)
      return amount === undefined ? t('No price') : formatStatsMoney(amount, parts.currency, locale)
    },
  })
  return [
    ...totals.observed.map(({ currency }) =>
      basis({
        id: currency,
        label: t('Billed in {currency}', { currency }),
        isEstimate: false,
        currency,
        amountOf: ({ observed }) => observed.find((each) => each.currency === currency)?.amount,
        coveredTokensOf: ({ observedTokens }) => observedTokens,
      }),
    ),
    basis({
      id: 'estimate',
      label: t('Estimated'),
      isEstimate: true,
      currency: 'USD',
      amountOf: ({ estimatedSamples, estimatedUsd }) => (estimatedSamples > 0 ? estimatedUsd : undefined),
      coveredTokensOf: ({ estimatedTokens }) => estimatedTokens,
    }),
  ]
}
