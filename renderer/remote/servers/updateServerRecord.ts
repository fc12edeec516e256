import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { remoteServerConnectionKey } from './remoteServerConnectionKey.ts'
import { remoteServers } from './state.ts'
import type { RemoteServer } from './types.ts'

/** Every change is written to storage and seen by other windows, so one that says nothing new is none. */
export function updateServerRecord(key: string, change: (server: RemoteServer) => RemoteServer): void {
  remoteServers.setState(({ servers }) => {
    const index = servers.findIndex((server) => remoteServerConnectionKey(server) === key)
    const server = servers[index]
    const changed = server && change(server)
    return !changed || isSameData(changed, server) ? {} : { servers: servers.with(index, changed) }
  })
}
