import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'

/**
 * Returns the snapshot to keep. Hosts also push snapshots, so a response from their cache may be older than
 * the stored one. If only the account's name differs, this keeps the stored object to avoid a render.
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
