import { useMemo } from 'react'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useThread } from '../../state/selectors/records.ts'
import { selectBrowserBridgeServer } from '../browserClient/selectBoundServer.ts'
import { getManagedHost } from '../catalog/managedHost.ts'
import { findRemoteServer } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'

export interface ThreadHostIdentity {
  /** The desktop id of the host that owns the thread; the same in every client that shows it. */
  hostId: string | undefined
  /** The thread's id there. */
  threadId: string
}

export function useThreadHostIdentity(threadId: string): ThreadHostIdentity {
  const thread = useThread(threadId)
  const { remoteServerId, remoteId } = thread ?? {}
  const hostId = remoteServers((state) => {
    if (remoteServerId) return findRemoteServer(state, remoteServerId)?.desktopId
    if (isRemoteHttpWebsocketTransport()) return selectBrowserBridgeServer(state)?.desktopId
    return getManagedHost().description()?.hostDesktopId
  })
  return useMemo(() => ({ hostId, threadId: remoteId ?? threadId }), [hostId, remoteId, threadId])
}
