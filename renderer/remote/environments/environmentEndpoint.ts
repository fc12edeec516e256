import { environmentPath } from '../../contracts/wire/environmentPath.ts'
import { getManagedAuthorityFor, type EnvironmentParentRef } from '../../runtime/managed/authority.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import type { RemoteServer } from '../servers/types.ts'
import { environmentTransportParent } from './environmentTransportParent.ts'

/**
 * Returns the address of a parent host, through which other machines (its environments) are reached.
 * Undefined if the host is unknown or hasn't described itself yet.
 */
export function environmentParentEndpoint(parent: EnvironmentParentRef): string | undefined {
  return parent.kind === 'managed'
    ? getManagedAuthorityFor(parent)?.endpoint
    : findRemoteServer(remoteServers.getState(), parent.connectionId)?.endpoint
}

/** Returns the endpoint of an environment, which is a path below the endpoint of its parent host. */
export function environmentEndpointFor(parentEndpoint: string, environmentId: string): string {
  return parentEndpoint.replace(/\/+$/, '') + environmentPath(environmentId)
}

/**
 * Returns the current endpoint of an environment. Undefined if its parent host is unknown or hasn't described
 * itself yet.
 */
export function environmentEndpointOf({ transport }: RemoteServer): string | undefined {
  const parent = environmentTransportParent(transport)
  const endpoint = parent && environmentParentEndpoint(parent)
  return endpoint && transport?.kind === 'environment'
    ? environmentEndpointFor(endpoint, transport.environmentId)
    : undefined
}
