import { agentStatusEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import type {
  AgentStatus,
  AgentStatuses,
  AgentStatusScope,
} from '../../contracts/records/agents/agentStatus.ts'
import { boundHost } from '../../remote/browserClient/boundHost.ts'
import { withClient } from '../../remote/clients/withClient.ts'
import { setAgentStatuses } from '../../remote/connect/agentStatuses.ts'
import { callHost } from '../../runtime/bridge.ts'
import { connectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { type PlacedAgent, sameAgentEnvironment, upsertAgentStatus } from './agentStatusRecords.ts'
import { getHostAgentStatusLists } from './hostAgentStatuses.ts'
import { useAgentDiscoveryStore } from './useAgentDiscoveryStore.ts'

/**
 * Makes a host search for its agents. In a browser, the request is sent over the connection to the host,
 * because `callHost` would only return the agents that are already known.
 */
export function detectAgents(
  hostId: string | undefined,
  wslDistros: readonly string[],
  scope?: AgentStatusScope,
): Promise<AgentStatuses> {
  const key = hostId ?? boundHost()?.connectionKey
  if (!key) return callHost('refreshAgentStatuses', wslDistros, scope)
  const payload = { wslDistros: [...wslDistros], ...(scope && { scope }) }
  return withClient(key, (client) => client.callRemoteProcedure('refreshAgentStatuses', payload))
}

/** Refreshes the status of one agent, for example after a sign-in, and stores the result. */
export async function refreshAgentStatusOn(
  status: PlacedAgent,
  hostId?: string,
): Promise<AgentStatus | undefined> {
  const environment = agentStatusEnvironment(status)
  const key = hostId ?? boundHost()?.connectionKey
  const generation = connectionGeneration(key)
  const distros = environment.kind === 'wsl' ? [environment.distro] : []
  const answer = await detectAgents(key, distros, { agentKinds: [status.kind], envs: [environment] })
  const found = [...answer.windows, ...answer.wsl].find((other) => sameAgentEnvironment(other, status))
  if (!found || connectionGeneration(key) !== generation) return found

  if (key) {
    const lists = getHostAgentStatusLists(key)
    const list = found.envKind === 'wsl' ? 'wsl' : 'windows'
    setAgentStatuses(key, { ...lists, [list]: upsertAgentStatus(lists[list], found) })
  } else useAgentDiscoveryStore.getState().mergeAgentStatus(found)
  return found
}
