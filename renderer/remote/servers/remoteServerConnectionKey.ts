import type { RemoteServer } from './types.ts'

/**
 * Returns the key that identifies a pairing in stores, sockets, tokens and the ids of the host's projects and
 * threads.
 */
export function remoteServerConnectionKey(server: Pick<RemoteServer, 'connectionId' | 'desktopId'>): string {
  return server.connectionId ?? server.desktopId
}

export function findRemoteServer(
  { servers }: { servers: readonly RemoteServer[] },
  connectionKey: string,
): RemoteServer | undefined {
  return servers.find((server) => remoteServerConnectionKey(server) === connectionKey)
}
