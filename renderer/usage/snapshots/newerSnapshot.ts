import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'

/**
 * What to keep of a provider. Hosts also push their figures, and an answer from their cache may come after those. An
 * equal snapshot stays the same object, so that nothing is drawn again; the account's name alone is no news.
 */
export function newerSnapshot(
  stored: ProviderUsageSnapshot | undefined,
  snapshot: ProviderUsageSnapshot,
): ProviderUsageSnapshot {
  if (!stored) return snapshot
  const isNews =
    stored.fetchedAt <= snapshot.fetchedAt &&
    !isSameData({ ...stored, authenticatedAs: undefined }, { ...snapshot, authenticatedAs: undefined })
  return isNews ? snapshot : stored
}
