import { useMemo, useSyncExternalStore } from 'react'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useThread } from '../../state/selectors/records.ts'
import { selectBrowserBridgeServer } from '../browserClient/selectBoundServer.ts'
import { isManagedRootHost } from '../catalog/managedHost.ts'
import { findRemoteServer } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import {
  getManagedAuthorityStatus,
  subscribeManagedAuthorityStatus,
} from '../../runtime/managed/authority.ts'

export interface ThreadHostIdentity {
  /** The desktop id of the host that owns the thread; the same in every client that shows it. */
  hostId: string | undefined
  /** The thread's id there. */
  threadId: string
}

export function useThreadHostIdentity(threadId: string): ThreadHostIdentity {
  const thread = useThread(threadId)
  const { remoteServerId, remoteId } = thread ?? {}
  const ownHostId = useSyncExternalStore(subscribeToOwnHost, readOwnHostId)
  const hostId = remoteServers((state) => {
    if (remoteServerId) return findRemoteServer(state, remoteServerId)?.desktopId
    if (isRemoteHttpWebsocketTransport()) return selectBrowserBridgeServer(state)?.desktopId
    return ownHostId
  })
  return useMemo(() => ({ hostId, threadId: remoteId ?? threadId }), [hostId, remoteId, threadId])
}

const subscribeToOwnHost = (listener: () => void) =>
  isManagedRootHost() ? subscribeManagedAuthorityStatus(listener) : () => undefined

function readOwnHostId(): string | undefined {
  const status = isManagedRootHost() ? getManagedAuthorityStatus() : undefined
  return status?.status === 'ready' ? status.authority.ref.hostDesktopId : undefined
}
