import { useSyncExternalStore } from 'react'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServersState } from '../servers/types.ts'
import { boundHost } from './boundHost.ts'

export interface ReviewOwner {
  /** Tells what was read of this host's pull requests from that of others. */
  key: string
  online: boolean
  canRead: boolean
}

/** The host through which this page sees pull requests; none in a window that has its own. */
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
