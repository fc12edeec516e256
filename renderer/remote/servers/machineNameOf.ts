import { stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { findRemoteServer } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'

/** Returns the name of a paired host's machine, or undefined if it is the only one that this window shows. */
export function machineNameOf(connectionKey: string): string | undefined {
  const { servers } = remoteServers.getState()
  const server = findRemoteServer({ servers }, connectionKey)
  const isOnlyHost = servers.length === 1 && isRemoteHttpWebsocketTransport()
  return server && !isOnlyHost ? stripDesktopLabelPrefix(server.label) : undefined
}
