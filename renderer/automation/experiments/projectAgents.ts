/*
 * Picks the agent statuses that apply to the project's location out of the discovery store's two
 * lists, one of them for WSL.
 */
import { agentStatusesForLocation } from '../../agents/agentStatusesForLocation.ts'
import { useAgentDiscoveryStore } from '../../agents/statuses/useAgentDiscoveryStore.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../contracts/records/projects/project.ts'

export function projectAgents({ location }: Project): readonly AgentStatus[] {
  // Reads the current state without subscribing, so later discoveries don't reach the caller.
  const { agentStatuses, wslAgentStatuses } = useAgentDiscoveryStore.getState()
  return agentStatusesForLocation(location, agentStatuses, wslAgentStatuses)
}
