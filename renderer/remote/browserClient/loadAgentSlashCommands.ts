/*
 * Fetches the slash commands of one agent kind from a host, then puts the cached commands into
 * that host's agent statuses in the store. The endpoint and the connection generation are noted
 * before the request and compared after it. An answer that arrives after the host was removed,
 * moved or reconnected therefore leaves the store untouched.
 */
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { withClient } from '../clients/withClient.ts'
import { findRemoteServer } from '../servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../servers/state.ts'
import { loadCommands, withCachedCommands } from './slashCommands.ts'

/** Loads the slash commands of an agent that the user is working with. */
export async function loadAgentSlashCommands(key: string, agentKind: string): Promise<void> {
  const endpoint = endpointOf(key)
  if (endpoint === undefined) return
  const generation = connectionGeneration(key)
  await loadCommands(endpoint, agentKind, (kind) =>
    withClient(key, (client) => client.agentSlashCommands(kind)),
  )
  if (endpointOf(key) !== endpoint || connectionGeneration(key) !== generation) return
  remoteServers.setState(({ runtime }) => {
    const host = runtime[key]
    if (!host?.agentStatuses) return {}
    const agentStatuses = withCachedCommands(endpoint, host.agentStatuses)
    // The same reference means that there was nothing to add. The empty patch then keeps `runtime`
    // the same object.
    return agentStatuses === host.agentStatuses
      ? {}
      : { runtime: { ...runtime, [key]: { ...host, agentStatuses } } }
  })
}

function endpointOf(key: string): string | undefined {
  return findRemoteServer(remoteServers.getState(), key)?.endpoint
}
