import { environmentPath } from '../../contracts/wire/environmentPath.ts'
import { getManagedAuthorityFor, type EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { environmentTransportParent } from './environmentTransportParent.ts'

/** Nothing while the parent is not known here, or has not told of itself yet. */
export function environmentParentEndpoint(parent: EnvironmentParentRef): string | undefined {
  return parent.kind === 'managed'
    ? getManagedAuthorityFor(parent)?.endpoint
    : findRemoteServer(remoteServers.getState(), parent.connectionId)?.endpoint
}

/** An environment answers below a path of its parent. */
export function environmentEndpointFor(parentEndpoint: string, environmentId: string): string {
  return parentEndpoint.replace(/\/+$/, '') + environmentPath(environmentId)
}

/** Where an environment is reached now; nothing while its parent is away. */
export function environmentEndpointOf({ transport }: RemoteServer): string | undefined {
  const parent = environmentTransportParent(transport)
  const endpoint = parent && environmentParentEndpoint(parent)
  return endpoint && transport?.kind === 'environment'
    ? environmentEndpointFor(endpoint, transport.environmentId)
    : undefined
}
