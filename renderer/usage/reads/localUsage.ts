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

/** Loads the usage of all providers from this window's own host. With `force`, the host reads it again. */
export async function readOwnUsage({
  force = false,
  isWanted,
}: { force?: boolean; isWanted?: () => boolean } = {}): Promise<void> {
  const key = boundHostKey()
  const { snapshots } = force
    ? await callHost('refreshProviderUsage', { force: true })
    : await callHost('getProviderUsage', {})
  // While the usage was loading, the browser may have switched to another host. This usage isn't wanted then.
  if (isWanted?.() === false || boundHostKey() !== key) return
  useProviderUsageStore.getState().setSnapshots(snapshots)
  tellBoundHost(snapshots)
}

/** Refreshes one provider. After a failure, the known usage stays. */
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
    // Show no message, because the row keeps the known usage. A provider's own errors don't get here: they
    // are part of the host's answer, and the row shows them.
  }
}

/**
 * Stores the usage as that of a paired host, too, because in a browser the window's own host is one of the
 * paired hosts. Otherwise, the views of the two would show different figures.
 */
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

/**
 * Loads the usage that this window's host has cached, once per connection. Use it in views that never make
 * the host refresh the usage.
 */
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
