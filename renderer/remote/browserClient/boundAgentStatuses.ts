import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { fetchAgentStatuses, setAgentStatuses } from '../connect/agentStatuses.ts'
import { remoteServers } from '../servers/state.ts'
import { boundHost, whenHostBound } from './boundHost.ts'

interface AgentLists {
  windows: AgentStatus[]
  wsl: AgentStatus[]
}

/** Returns the last known agents of the page's host. */
export function boundAgentStatuses(): AgentLists {
  const { agentStatuses } = remoteServers.getState().runtime[boundHost()?.connectionKey ?? ''] ?? {}
  return { windows: agentStatuses?.windows ?? [], wsl: agentStatuses?.wsl ?? [] }
}

export async function refreshBoundAgentStatuses(): Promise<AgentLists & { fromCache: boolean }> {
  const client = await whenHostBound()
  const statuses = await fetchAgentStatuses(client, client.endpoint)
  const bound = boundHost()
  // `binding.ts` notices the change and updates the views.
  if (bound?.client === client) setAgentStatuses(bound.connectionKey, statuses)
  const { windows, wsl } = statuses
  return { windows, wsl, fromCache: false }
}
