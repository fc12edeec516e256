import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/**
 * Changes a host's record. Ignores changes without an effect, since each one is written to storage and sent
 * to other windows.
 */
export function updateServerRecord(key: string, change: (server: RemoteServer) => RemoteServer): void {
  remoteServers.setState(({ servers }) => {
    const index = servers.findIndex((server) => remoteServerConnectionKey(server) === key)
    const server = servers[index]
    const changed = server && change(server)
    return !changed || isSameData(changed, server) ? {} : { servers: servers.with(index, changed) }
  })
}
