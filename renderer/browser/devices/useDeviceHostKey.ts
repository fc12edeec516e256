import { useSyncExternalStore } from 'react'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from '../../runtime/managed/loopbackHost.ts'
import { useThread } from '../../state/selectors/records.ts'

/** Of this machine's own host. It stays while a lost connection is made anew: the user's device is still theirs. */
let ownEndpoint: string | undefined
const readOwnEndpoint = () => (ownEndpoint = getManagedLoopbackHost()?.endpoint ?? ownEndpoint)

/** Changes when a thread's devices are those of another machine, or are reached in another way. */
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
