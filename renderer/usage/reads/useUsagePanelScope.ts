import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServer } from '../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { useUsagePanelStore } from '../useUsagePanelStore.ts'
import { boundHostKey } from './boundHost.ts'

export type UsagePanelScope = {
  /** The connection key of the paired host whose usage is shown. Undefined for this machine. */
  effectiveId: string | undefined
  server: RemoteServer | undefined
  remote: boolean
  /** Whether the window has no back end of its own, and uses a paired host instead. */
  remoteSession: boolean
  /**
   * Whether the shown host is the one that this window uses as its own. If so, the window's store contains
   * that host's settings.
   */
  isBoundHost: boolean
}

export function useUsagePanelScope(): UsagePanelScope {
  const chosenId = useUsagePanelStore((state) => state.desktopId)
  const boundId = remoteServers(boundHostKey)
  const effectiveId = chosenId ?? boundId
  const server = remoteServers((state) => findRemoteServer(state, effectiveId ?? ''))
  const remoteSession = isRemoteHttpWebsocketTransport()
  const isBoundHost = boundId !== undefined && effectiveId === boundId
  return { effectiveId, server, remote: Boolean(effectiveId) || remoteSession, remoteSession, isBoundHost }
}
