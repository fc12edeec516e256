import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { quiet } from '../../state/app/quiet.ts'
import { useRemoteUsageStore } from './useRemoteUsageStore.ts'

interface ProviderUsageStore {
  snapshots: Readonly<Record<string, ProviderUsageSnapshot>>
  /** The whole list: providers that it leaves out are gone. */
  setSnapshots: (snapshots: readonly ProviderUsageSnapshot[]) => void
  mergeSnapshot: (snapshot: ProviderUsageSnapshot) => void
}

/** What this window's own host last said of each provider. An equal snapshot stays the same object. */
export const useProviderUsageStore = create<ProviderUsageStore>()(
  quiet((set) => ({
    snapshots: {},
    setSnapshots: (list) =>
      set(({ snapshots: stored }) => {
        const next = list.map((snapshot) => keepEqual(stored[snapshot.providerId], snapshot))
        const isUnchanged =
          next.length === Object.keys(stored).length && next.every((each) => stored[each.providerId] === each)
        return isUnchanged
          ? {}
          : { snapshots: Object.fromEntries(next.map((each) => [each.providerId, each])) }
      }),
    mergeSnapshot: (snapshot) =>
      set(({ snapshots: stored }) => {
        const { providerId } = snapshot
        if (usageSnapshotsEqual(stored[providerId], snapshot)) return {}
        return { snapshots: { ...stored, [providerId]: snapshot } }
      }),
  })),
)

/** The snapshot of this host, or with its connection key that of a paired one. */
export function useProviderUsageSnapshot(
  providerId: string,
  connectionId?: string | null,
): ProviderUsageSnapshot | undefined {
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

function keepEqual(
  stored: ProviderUsageSnapshot | undefined,
  snapshot: ProviderUsageSnapshot,
): ProviderUsageSnapshot {
  return stored && usageSnapshotsEqual(stored, snapshot) ? stored : snapshot
}

/** The account's name alone is no news. */
export function usageSnapshotsEqual(
  stored: ProviderUsageSnapshot | undefined,
  snapshot: ProviderUsageSnapshot,
): boolean {
  if (!stored) return false
  return isSameData({ ...stored, authenticatedAs: undefined }, { ...snapshot, authenticatedAs: undefined })
}
