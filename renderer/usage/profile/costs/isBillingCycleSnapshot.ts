import type { ProviderUsageSnapshot } from '../../../contracts/records/usage/usageSnapshot.ts'
import { hasMeaningfulCredits } from '../../usageFormat.ts'

/**
 * Whether an account reports money, credits or tokens, and not only percentages of a limit. Accounts that
 * only report percentages are left to the usage panel.
 */
export function isBillingCycleSnapshot({
  status,
  windows,
  cost,
  credits,
  tokens,
}: ProviderUsageSnapshot): boolean {
  if (status !== 'ok') return false
  const tellsMoney = windows.some(
    ({ used, unit, currency, breakdown = [] }) =>
      (used !== undefined && (unit === 'usd' || Boolean(currency))) || breakdown.length > 0,
  )
  const isBilled = cost !== undefined && !cost.estimated
  return tellsMoney || isBilled || hasMeaningfulCredits(credits, windows) || (tokens?.total ?? 0) > 0
}
