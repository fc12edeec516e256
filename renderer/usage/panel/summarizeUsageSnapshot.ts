/*
 * Decides which parts of a snapshot are worth showing, so that the row can rely on a few flags.
 * Without a snapshot, all flags are false.
 */
import type { ProviderUsageSnapshot, UsageCredits } from '../../contracts/records/usage/usageSnapshot.ts'
import { hasMeaningfulCredits } from '../usageFormat.ts'

export type UsageSummary = {
  showCost: boolean
  credits: UsageCredits | undefined
  hasWindows: boolean
  hasUsage: boolean
  refreshFailed: boolean
}

/** Returns what a provider's row shows. After a failed read the old figures stay, with a note. */
export function summarizeUsageSnapshot(
  snapshot: ProviderUsageSnapshot | undefined,
  showEstimatedCost: boolean,
): UsageSummary {
  const { windows = [], cost, credits: reported, status } = snapshot ?? {}
  // The setting hides only estimates. Other costs are shown regardless.
  const showCost = cost !== undefined && (!cost.estimated || showEstimatedCost)
  const credits = hasMeaningfulCredits(reported, windows) ? reported : undefined
  const hasWindows = windows.length > 0
  const hasUsage = hasWindows || showCost || credits !== undefined
  // A missing sign-in without figures isn't a failed refresh, because the row's status text
  // already covers it.
  const refreshFailed =
    status === 'error' || status === 'rate-limited' || (status === 'auth-missing' && hasUsage)
  return { showCost, credits, hasWindows, hasUsage, refreshFailed }
}
