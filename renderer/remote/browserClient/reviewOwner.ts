import { useSyncExternalStore } from 'react'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServersState } from '../servers/types.ts'
import { boundHost } from './boundHost.ts'

export interface ReviewOwner {
  /** Separates the cached pull requests of different hosts. */
  key: string
  online: boolean
  canRead: boolean
}

/**
 * Returns the host through which this page reads pull requests, or undefined in a window with a back end of
 * its own.
 */
export function reviewOwner(
  state: Pick<RemoteServersState, 'servers' | 'runtime'> = remoteServers.getState(),
): ReviewOwner | undefined {
  const bound = isRemoteHttpWebsocketTransport() ? boundHost() : undefined
  const server = bound && findRemoteServer(state, bound.connectionKey)
  if (!bound || !server) return undefined
  return {
    key: bound.connectionKey,
    online: state.runtime[bound.connectionKey]?.status === 'online',
    canRead: server.scopes.includes('session:read'),
  }
}

export function useReviewHostOnline(): boolean {
  return useSyncExternalStore(remoteServers.subscribe, () => reviewOwner()?.online ?? true)
}
