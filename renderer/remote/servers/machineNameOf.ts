import { findServer, isOnlyHost } from '../../projects/machines/machine.ts'
import { stripDesktopLabelPrefix } from '../../projects/machines/machineLabels.ts'
import { remoteServers } from './state.ts'

/** Returns the name of a paired host's machine, or undefined if it is the only one that this window shows. */
export function machineNameOf(connectionKey: string): string | undefined {
  const { servers } = remoteServers.getState()
  const server = findServer(servers, connectionKey)
  return server && !isOnlyHost(servers) ? stripDesktopLabelPrefix(server.label) : undefined
}
