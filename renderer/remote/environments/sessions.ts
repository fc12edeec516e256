import { PerHost } from '../../runtime/connections/connectedHost.ts'
import { hostClockOf } from '../../runtime/connections/hostClocks.ts'
import { isConnectionLive } from '../../runtime/connections/hostEventSocketRegistry.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import { createTokenLifecycle } from '../clients/clientFor.ts'
import { machineNameOf } from '../servers/machineNameOf.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { tokenSubjectOf } from '../servers/tokenSubjectOf.ts'
import type { RemoteServer } from '../servers/types.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { environmentEndpointOf } from './environmentEndpoint.ts'
import { EnvironmentSessionClient } from './EnvironmentSessionClient.ts'
import { environmentTransportParent } from './environmentTransportParent.ts'
import { parentAuthorityFor, parentKeyOf } from './parentAuthority.ts'

type Session = {
  parentKey: string
  /** The values from which the client was created. If they change, a new client is needed. */
  source: string
  client: EnvironmentSessionClient
  images: EnvironmentSessionClient['images']
}

const sessions = new PerHost<Session>(({ client }) => client.dispose())

/**
 * Returns the session of an environment. Undefined if its parent host is unknown or hasn't described itself
 * yet.
 */
export function environmentSessionFor(server: RemoteServer): Session | undefined {
  const parent = environmentTransportParent(server.transport)
  const endpoint = environmentEndpointOf(server)
  const subject = tokenSubjectOf(server)
  if (!parent || !endpoint || !subject || server.transport?.kind !== 'environment') return undefined
  const { environmentId } = server.transport
  const key = remoteServerConnectionKey(server)
  const parentKey = parentKeyOf(parent)
  const incarnation = connectionIncarnation.current(key)
  const source = JSON.stringify([endpoint, parentKey, environmentId, incarnation])
  const known = sessions.get(key)
  if (known?.source === source) return known
  sessions.end(key)

  const authority = parentAuthorityFor(parent, environmentId)
  if (!authority) return undefined
  const client = new EnvironmentSessionClient(endpoint, server.accessToken || undefined, authority)
  client.setTokenLifecycle(createTokenLifecycle(key, endpoint, incarnation, subject))
  client.isConnected = () => isConnectionLive(key)
  client.machineName = () => machineNameOf(key)
  client.hostClock = hostClockOf(key)
  const session = { parentKey, source, client, images: client.images }
  sessions.set(key, session)
  return session
}

/**
 * Ends the sessions with all environments behind a host, since they can no longer be reached. Call when that
 * host is removed or, if it is this window's own back end, when the connection to it has ended.
 */
export function disposeEnvironmentSessionsOf(parent: EnvironmentParentRef): void {
  const parentKey = parentKeyOf(parent)
  for (const [key, session] of sessions.entries()) if (session.parentKey === parentKey) sessions.end(key)
}
