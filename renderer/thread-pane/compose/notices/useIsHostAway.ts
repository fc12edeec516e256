import { useSyncExternalStore } from 'react'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import {
  isManagedLoopbackUnavailable,
  subscribeManagedLoopbackUnavailable,
} from '../../../runtime/managed/loopbackHost.ts'

/** Whether a thread's host can't be reached now. Threads without a `remoteServerId` are of a desktop window's own. */
export function useIsHostAway(remoteServerId: string | undefined): boolean {
  const isOwnHostLost = useSyncExternalStore(
    subscribeManagedLoopbackUnavailable,
    isManagedLoopbackUnavailable,
  )
  const status = useRemoteServersStore(({ runtime }) => runtime[remoteServerId ?? '']?.status)
  return remoteServerId ? status !== undefined && status !== 'online' : isOwnHostLost
}
