import { disposeConnectedHost } from '../../runtime/connections/connectedHost.ts'
import type { EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import { reconnectServer } from '../connect/connections.ts'
import { describedServer } from '../connect/describedHost.ts'
import { removeServer } from '../servers/removeServer.ts'
import { remoteServerConnectionKey } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { connectionIncarnation } from '../vault/connectionIncarnation.ts'
import { rememberRefreshToken } from '../vault/refreshTokens.ts'
import { writeRefreshTokenToVault } from '../vault/vaultTokens.ts'
import { environmentEndpointFor, environmentParentEndpoint } from './environmentEndpoint.ts'
import { EnvironmentSessionClient } from './EnvironmentSessionClient.ts'
import { environmentTransportParent } from './environmentTransportParent.ts'
import { parentAuthorityFor, parentClient, parentKeyOf, parentUnavailable } from './parentAuthority.ts'

/** Pairs this client with an environment. */
export async function pairEnvironmentDevice(
  parent: EnvironmentParentRef,
  environmentId: string,
): Promise<RemoteServer> {
  const parentEndpoint = environmentParentEndpoint(parent)
  if (!parentEndpoint) throw parentUnavailable()
  const { childDesktopId, pairingCredential } = await parentClient(parent).pairEnvironment(environmentId)
  const before = findEnvironmentServer(parent, environmentId)
  const childBefore = before?.transport?.kind === 'environment' ? before.transport.childDesktopId : undefined
  const isAnother = childBefore !== undefined && childBefore !== childDesktopId
  const known = isAnother ? undefined : before
  const authority = parentAuthorityFor(parent, environmentId)
  if (!authority) throw parentUnavailable()

  const endpoint = environmentEndpointFor(parentEndpoint, environmentId)
  const client = new EnvironmentSessionClient(endpoint, undefined, authority)
  try {
    const grant = await client.exchangePairingCredential({ credential: pairingCredential })
    client.accessToken = grant.accessToken
    // The machine was set up again or replaced by another one, so the host that this client knows no longer
    // exists. Remove that host before storing the new token, because both tokens have the same key.
    if (before && isAnother) await removeServer(remoteServerConnectionKey(before))
    if (grant.refreshToken) {
      const subject = { kind: 'environment', parent, environmentId } as const
      rememberRefreshToken(subject, grant.refreshToken)
      await writeRefreshTokenToVault(subject, grant.refreshToken)
    }
    const host = await client.environment().catch(() => undefined)
    const server: RemoteServer = {
      connectionId: known ? remoteServerConnectionKey(known) : crypto.randomUUID(),
      desktopId: childDesktopId,
      recentHistoryCacheId: crypto.randomUUID(),
      label: host?.label || known?.label || childDesktopId,
      ...(host?.label && { remoteLabel: host.label }),
      endpoint,
      accessToken: grant.accessToken,
      scopes: grant.scopes,
      ...(host && describedServer(host)),
      transport: { kind: 'environment', parent, environmentId, childDesktopId },
    }
    await addServer(server)
    return server
  } finally {
    client.dispose()
  }
}

/** Returns this client's record of an environment, or undefined if this client isn't paired with it. */
export function findEnvironmentServer(
  parent: EnvironmentParentRef,
  environmentId: string,
): RemoteServer | undefined {
  const parentKey = parentKeyOf(parent)
  return remoteServers.getState().servers.find(({ transport }) => {
    const ownParent = environmentTransportParent(transport)
    return (
      transport?.kind === 'environment' &&
      transport.environmentId === environmentId &&
      ownParent !== undefined &&
      parentKeyOf(ownParent) === parentKey
    )
  })
}

/** Adds the server. Drops the state of an earlier pairing, except for its last known projects and threads. */
async function addServer(server: RemoteServer): Promise<void> {
  const key = remoteServerConnectionKey(server)
  connectionIncarnation.begin(key)
  disposeConnectedHost(key)
  remoteServers.setState(({ servers, runtime }) => {
    const { projects = [], threads = [] } = runtime[key] ?? {}
    return {
      servers: [...servers.filter((other) => remoteServerConnectionKey(other) !== key), server],
      runtime: { ...runtime, [key]: { status: 'connecting', projects, threads } },
    }
  })
  await reconnectServer(key)
}
