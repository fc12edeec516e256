/*
 * Asks a paired host for its usage and records the course of the request in the store through
 * `begin`, then `complete` or `fail`. Each call remembers the server record, the connection
 * generation and its request number, so that an outcome from an earlier connection is dropped. One
 * shared subscription, started by the first call for a known host, clears up after lost
 * connections and removed hosts.
 */
import type { ProviderUsageRequest } from '../../contracts/records/usage/usageSnapshot.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import {
  findRemoteServer,
  remoteServerConnectionKey,
} from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { isProcedureUnknown } from '../../runtime/client/errors.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { useProviderUsageStore } from '../snapshots/useProviderUsageStore.ts'
import { useRemoteUsageStore } from '../snapshots/useRemoteUsageStore.ts'
import { boundHostKey } from './boundHost.ts'

/**
 * Loads a paired host's usage into `useRemoteUsageStore`, which also contains the state of the request. Never
 * rejects.
 */
export async function fetchRemoteProviderUsage(
  key: string,
  isRefresh = false,
  request: ProviderUsageRequest = {},
): Promise<void> {
  const server = findRemoteServer(remoteServers.getState(), key)
  if (!server) return
  dropAnswersOfLostConnections()
  const generation = connectionGeneration(key)
  // Compares the server record by identity, so a replaced record counts as another connection even
  // if its key is the same.
  const isCurrent = () =>
    connectionGeneration(key) === generation && findRemoteServer(remoteServers.getState(), key) === server
  const { begin, complete, fail } = useRemoteUsageStore.getState()
  // Runs before the first `await`, so callers see the request in the store as soon as this
  // function returns its promise.
  const number = begin(key, isRefresh)
  const isPlainRead = !isRefresh && Object.keys(request).length === 0

  const read = async (client: RemoteHostClient) => {
    try {
      return await client.callRemoteProcedure(
        isRefresh ? 'refreshProviderUsage' : 'getProviderUsage',
        request,
      )
    } catch (error) {
      const isNewest = useRemoteUsageStore.getState().hosts[key]?.request === number
      // `providerUsage` takes no arguments, so it can only stand in for a read without refresh or
      // options. If a newer request has begun, the fallback is left out.
      if (isPlainRead && isProcedureUnknown(error) && isCurrent() && isNewest) return client.providerUsage()
      throw error
    }
  }
  try {
    const { snapshots } = await withClient(key, read)
    if (!isCurrent()) return
    // The last argument is true if only some providers were asked for. A missing or empty
    // `providerIds` gives false, so the answer counts as complete.
    complete(key, number, snapshots, Boolean(request.providerIds?.length))
    // In a browser, the window's own host is one of the paired hosts. So also update the store for the own
    // host.
    if (key === boundHostKey()) snapshots.forEach(useProviderUsageStore.getState().mergeSnapshot)
  } catch (error) {
    // Only a refresh reports that the host needs an update. After a lost connection nothing is
    // recorded, because the subscription has already dealt with the entry.
    if (isCurrent()) fail(key, number, isRefresh && isProcedureUnknown(error))
  }
}

let isWatching = false

/**
 * Invalidates requests when their connection is lost, and removes the usage of hosts that are no longer
 * paired.
 */
function dropAnswersOfLostConnections(): void {
  // The subscription is never ended, so the flag keeps later calls from adding a second one.
  if (isWatching) return
  isWatching = true
  remoteServers.subscribe((state, before) => {
    if (state.servers === before.servers && state.runtime === before.runtime) return
    const { invalidate, remove } = useRemoteUsageStore.getState()
    // Goes through the earlier servers, because a removed host is missing from the new state.
    for (const server of before.servers) {
      const key = remoteServerConnectionKey(server)
      const now = findRemoteServer(state, key)
      if (!now) remove(key)
      else if (now !== server || state.runtime[key]?.status !== before.runtime[key]?.status) invalidate(key)
    }
  })
}
