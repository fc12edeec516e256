import { useSyncExternalStore } from 'react'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useThread } from '../../state/selectors/records.ts'

/**
 * The address of this machine's own host. Kept while the connection is interrupted, because the devices are
 * still the same afterwards.
 */
let ownEndpoint: string | undefined
const readOwnEndpoint = () => (ownEndpoint = getManagedLoopbackHost()?.endpoint ?? ownEndpoint)

/**
 * Returns a key that changes when a thread's devices are on another machine, or are reached over another
 * connection.
 */
export function useDeviceHostKey(threadId: string): string {
  const { remoteServerId = '', remoteId } = useThread(threadId) ?? {}
  const server = remoteServers((state) => findRemoteServer(state, remoteServerId))
  const endpoint = useSyncExternalStore(subscribeManagedLoopbackHost, readOwnEndpoint)
  return JSON.stringify(
    remoteServerId
      ? [threadId, remoteServerId, server?.desktopId, server?.endpoint, remoteId]
      : [threadId, endpoint],
  )
}
