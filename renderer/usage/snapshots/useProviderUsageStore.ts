/*
 * Keeps the usage snapshots of this window's own host by provider id, and looks up one provider's
 * usage on this host or a paired one. Both ways of writing first compare an incoming snapshot with
 * the stored one, so older or equal data keeps the stored object.
 */
import { create } from 'zustand'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { onOtherHostBound } from '../../remote/browserClient/boundHost.ts'
import { quiet } from '../../state/app/quiet.ts'
import { newerSnapshot } from './newerSnapshot.ts'
import { useRemoteUsageStore } from './useRemoteUsageStore.ts'

interface ProviderUsageStore {
  snapshots: Readonly<Record<string, ProviderUsageSnapshot>>
  /** Replaces the whole list, which removes providers that it doesn't contain. */
  setSnapshots: (snapshots: readonly ProviderUsageSnapshot[]) => void
  mergeSnapshot: (snapshot: ProviderUsageSnapshot) => void
}

/** The latest usage of each provider from this window's own host. */
export const useProviderUsageStore = create<ProviderUsageStore>()(
  quiet((set) => ({
    snapshots: {},
    setSnapshots: (list) =>
      set(({ snapshots: stored }) => {
        const next = list.map((snapshot) => newerSnapshot(stored[snapshot.providerId], snapshot))
        // Equal lengths and identical objects mean that nothing was added, removed or renewed. If
        // two providers are stored and the list has one, the lengths differ and the record is
        // rebuilt.
        const isUnchanged =
          next.length === Object.keys(stored).length && next.every((each) => stored[each.providerId] === each)
        return isUnchanged
          ? {}
          : { snapshots: Object.fromEntries(next.map((each) => [each.providerId, each])) }
      }),
    mergeSnapshot: (snapshot) =>
      set(({ snapshots: stored }) => {
        const next = newerSnapshot(stored[snapshot.providerId], snapshot)
        // The stored snapshot won, so there is nothing to write.
        if (next !== snapshot) return {}
        return { snapshots: { ...stored, [snapshot.providerId]: snapshot } }
      }),
  })),
)

// Hosts' clocks may differ, so a former host's snapshot could otherwise seem newer than those of
// the new host and block them.
onOtherHostBound(() => useProviderUsageStore.setState({ snapshots: {} }))

/** Returns the usage of a provider on this host, or on a paired one if `connectionId` is set. */
export function useProviderUsageSnapshot(
  providerId: string,
  connectionId?: string | null,
): ProviderUsageSnapshot | undefined {
  // Both hooks run on every render, as React requires. The one for the other source selects
  // `undefined`, so changes there cause no render.
  const local = useProviderUsageStore(({ snapshots }) =>
    connectionId == null ? snapshots[providerId] : undefined,
  )
  const remote = useRemoteUsageStore(({ hosts }) =>
    connectionId == null
      ? undefined
      : hosts[connectionId]?.snapshots.find((snapshot) => snapshot.providerId === providerId),
  )
  return local ?? remote
}
