import { useEffect, useState, useSyncExternalStore } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type {
  ProviderUsageRequest,
  ProviderUsageSnapshot,
} from '../../contracts/records/usage/usageSnapshot.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useProviderUsageStore } from '../snapshots/useProviderUsageStore.ts'
import { useRemoteUsageStore } from '../snapshots/useRemoteUsageStore.ts'
import { boundHostKey } from './boundHost.ts'

/** All providers of this window's own host. With `force` it asks them again. */
export async function readOwnUsage({
  force = false,
  isWanted,
}: { force?: boolean; isWanted?: () => boolean } = {}): Promise<void> {
  const key = boundHostKey()
  const { snapshots } = force
    ? await callHost('refreshProviderUsage', { force: true })
    : await callHost('getProviderUsage', {})
  // A browser may have turned to another host meanwhile.
  if (isWanted?.() === false || boundHostKey() !== key) return
  useProviderUsageStore.getState().setSnapshots(snapshots)
  tellBoundHost(snapshots)
}

/** A failure leaves what is known. */
export async function refreshProviderUsageSnapshot(providerId: string): Promise<void> {
  try {
    const key = boundHostKey()
    const request: ProviderUsageRequest = { providerIds: [providerId], force: true }
    const { snapshots } = await callHost('refreshProviderUsage', request)
    if (boundHostKey() !== key) return
    const asked = snapshots.filter((snapshot) => snapshot.providerId === providerId)
    for (const snapshot of asked) useProviderUsageStore.getState().mergeSnapshot(snapshot)
    tellBoundHost(asked)
  } catch {
    // The row's own status says what is wrong with the provider.
  }
}

/** A browser knows its host also as a paired one: both views of it must agree. */
function tellBoundHost(snapshots: readonly ProviderUsageSnapshot[]): void {
  const key = boundHostKey()
  if (key) useRemoteUsageStore.getState().push(key, snapshots)
}

export function useProviderUsageRefresh(providerId: string) {
  const [refreshing, setRefreshing] = useState(false)
  const refresh = async () => {
    if (refreshing) return
    setRefreshing(true)
    await refreshProviderUsageSnapshot(providerId)
    setRefreshing(false)
  }
  return { refreshing, refresh }
}

/** Reads this host's usage once for each connection to it, for places that only show what is known. */
export function useProviderUsageHydration(enabled = true): void {
  const loopback = useSyncExternalStore(subscribeManagedLoopbackHost, getManagedLoopbackHost)
  const isReachable = isRemoteHttpWebsocketTransport() || loopback !== null
  useEffect(() => {
    if (!enabled || !isReachable) return
    let isCancelled = false
    const read = async () => {
      const { snapshots } = await callHost('getProviderUsage', {})
      if (isCancelled || getManagedLoopbackHost() !== loopback) return
      for (const snapshot of snapshots) useProviderUsageStore.getState().mergeSnapshot(snapshot)
    }
    ignoreFailure(read())
    return () => {
      isCancelled = true
    }
  }, [enabled, isReachable, loopback])
}
