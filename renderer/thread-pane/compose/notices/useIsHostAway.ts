import { useSyncExternalStore } from 'react'
import { useRemoteServersStore } from '../../../remote/servers/store.ts'
import {
  isManagedLoopbackUnavailable,
  subscribeManagedLoopbackUnavailable,
} from '../../../runtime/managed/loopbackHost.ts'

/**
 * Whether a thread's host can't be reached. Threads without a `remoteServerId` belong to a
 * desktop window's own host.
 */
export function isHostAway(remoteServerId: string | undefined): boolean {
  if (!remoteServerId) return isManagedLoopbackUnavailable()
  const status = useRemoteServersStore.getState().runtime[remoteServerId]?.status
  return status !== undefined && status !== 'online'
}

export function useIsHostAway(remoteServerId: string | undefined): boolean {
  useSyncExternalStore(subscribeManagedLoopbackUnavailable, isManagedLoopbackUnavailable)
  return useRemoteServersStore(() => isHostAway(remoteServerId))
}
