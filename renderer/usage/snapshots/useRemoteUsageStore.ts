import { create } from 'zustand'
import { isSameList } from '../../contracts/helpers/isSameList.ts'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { quiet } from '../../state/app/quiet.ts'
import { newerSnapshot } from './newerSnapshot.ts'

export type RemoteUsageHostEntry = {
  snapshots: readonly ProviderUsageSnapshot[]
  pending: boolean
  /** Whether the running request makes the host read the usage again. */
  refreshing: boolean
  /** The number of the latest request or invalidation. Answers to earlier requests are ignored. */
  request: number
  initialized: boolean
  failed: boolean
  lastRequestedAt: number
  /**
   * The number of the latest answered request that only read the host's cached usage, without refreshing it.
   */
  lastReadRequest: number
  /** Whether the host is too old to refresh its usage when a client asks. */
  updateRequired: boolean
}

interface RemoteUsageStore {
  /** The usage of each paired host, by its connection key. */
  hosts: Readonly<Record<string, RemoteUsageHostEntry>>
  begin: (key: string, refreshing?: boolean) => number
  complete: (
    key: string,
    request: number,
    snapshots: readonly ProviderUsageSnapshot[],
    isMerge?: boolean,
  ) => void
  fail: (key: string, request: number, updateRequired?: boolean) => void
  /** Stores usage that the host sends by itself. */
  push: (key: string, snapshots: readonly ProviderUsageSnapshot[]) => void
  /** Makes the store ignore the answer to the running request. The known usage stays. */
  invalidate: (key: string) => void
  remove: (key: string) => void
}

const noUsage: RemoteUsageHostEntry = {
  snapshots: [],
  pending: false,
  refreshing: false,
  request: 0,
  initialized: false,
  failed: false,
  lastRequestedAt: 0,
  lastReadRequest: 0,
  updateRequired: false,
}

const ended = { pending: false, refreshing: false }
let requests = 0

export const useRemoteUsageStore = create<RemoteUsageStore>()(
  quiet((set, get) => {
    const patch = (key: string, change: Partial<RemoteUsageHostEntry>) =>
      set(({ hosts }) => ({ hosts: { ...hosts, [key]: { ...(hosts[key] ?? noUsage), ...change } } }))
    /** Returns a host's stored usage if this request is still the latest one. */
    const awaiting = (key: string, request: number) => {
      const entry = get().hosts[key]
      return entry?.request === request ? entry : undefined
    }
    return {
      hosts: {},
      begin(key, refreshing = false) {
        const request = ++requests
        patch(key, { pending: true, refreshing, request, lastRequestedAt: Date.now() })
        return request
      },
      complete(key, request, snapshots, isMerge = false) {
        const entry = awaiting(key, request)
        if (!entry) return
        patch(key, {
          ...ended,
          initialized: true,
          failed: false,
          snapshots: isMerge
            ? mergeByProvider(entry.snapshots, snapshots)
            : snapshots.map((snapshot) => newerSnapshot(findSnapshot(entry.snapshots, snapshot), snapshot)),
          ...(entry.refreshing ? { updateRequired: false } : { lastReadRequest: request }),
        })
      },
      fail(key, request, updateRequired = false) {
        if (awaiting(key, request)) patch(key, { ...ended, initialized: true, failed: true, updateRequired })
      },
      push(key, snapshots) {
        const known = get().hosts[key]?.snapshots ?? []
        const merged = mergeByProvider(known, snapshots)
        if (!isSameList(known, merged)) patch(key, { snapshots: merged })
      },
      invalidate(key) {
        if (get().hosts[key]) patch(key, { ...ended, request: ++requests })
      },
      remove: (key) =>
        set(({ hosts }) => {
          if (!hosts[key]) return {}
          const { [key]: _, ...others } = hosts
          return { hosts: others }
        }),
    }
  }),
)

export function useRemoteUsageHost(key: string): RemoteUsageHostEntry {
  return useRemoteUsageStore(({ hosts }) => hosts[key] ?? noUsage)
}

function mergeByProvider(
  old: readonly ProviderUsageSnapshot[],
  changed: readonly ProviderUsageSnapshot[],
): ProviderUsageSnapshot[] {
  const merged = new Map(old.map((snapshot) => [snapshot.providerId, snapshot]))
  for (const snapshot of changed) {
    merged.set(snapshot.providerId, newerSnapshot(merged.get(snapshot.providerId), snapshot))
  }
  return [...merged.values()]
}

const findSnapshot = (list: readonly ProviderUsageSnapshot[], { providerId }: ProviderUsageSnapshot) =>
  list.find((known) => known.providerId === providerId)
