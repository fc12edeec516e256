import { create } from 'zustand'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { onOtherHostBound } from '../../remote/browserClient/boundHost.ts'
import { quiet } from '../../state/app/quiet.ts'
import { newerSnapshot } from './newerSnapshot.ts'
import { useRemoteUsageStore } from './useRemoteUsageStore.ts'

interface ProviderUsageStore {
  snapshots: Readonly<Record<string, ProviderUsageSnapshot>>
  /** The whole list: providers that it leaves out are gone. */
  setSnapshots: (snapshots: readonly ProviderUsageSnapshot[]) => void
  mergeSnapshot: (snapshot: ProviderUsageSnapshot) => void
}

/** What this window's own host last said of each provider. */
export const useProviderUsageStore = create<ProviderUsageStore>()(
  quiet((set) => ({
    snapshots: {},
    setSnapshots: (list) =>
      set(({ snapshots: stored }) => {
        const next = list.map((snapshot) => newerSnapshot(stored[snapshot.providerId], snapshot))
        const isUnchanged =
          next.length === Object.keys(stored).length && next.every((each) => stored[each.providerId] === each)
        return isUnchanged
          ? {}
          : { snapshots: Object.fromEntries(next.map((each) => [each.providerId, each])) }
      }),
    mergeSnapshot: (snapshot) =>
      set(({ snapshots: stored }) => {
        const next = newerSnapshot(stored[snapshot.providerId], snapshot)
        if (next !== snapshot) return {}
        return { snapshots: { ...stored, [snapshot.providerId]: snapshot } }
      }),
  })),
)

onOtherHostBound(() => useProviderUsageStore.setState({ snapshots: {} }))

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
