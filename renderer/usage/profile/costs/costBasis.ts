import type { CostTotals, ProfileCostStats } from '../../../contracts/records/usage/profile.ts'
import { t } from '../../../frame/text/t.ts'
import { formatStatsMoney } from '../../statistics/formatters.ts'

/** One way to tell what things cost: as prices say, or as it was billed in one currency. */
export type CostBasis = {
  id: string
  label: string
  isEstimate: boolean
  currency: string
  /** Nothing when the record tells no price on this basis. */
  amountOf: (totals: CostTotals) => number | undefined
  /** The tokens that the amount pays for. */
  coveredTokensOf: (totals: CostTotals) => number
  formatCost: (totals: CostTotals) => string
}

/** What can be told of these totals. Bills come first. */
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
