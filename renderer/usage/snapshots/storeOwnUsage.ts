import type { HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { useProviderUsageStore } from './useProviderUsageStore.ts'

/** Stores the usage that this window's own host sends by itself. */
export function storeOwnUsage(event: HostEventOf<'provider-usage' | 'provider-usage-all'>): void {
  const { mergeSnapshot, setSnapshots } = useProviderUsageStore.getState()
  if (event.type === 'provider-usage') mergeSnapshot(event.snapshot)
  else setSnapshots(event.snapshots)
}
