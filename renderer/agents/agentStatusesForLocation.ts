import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'

/**
 * Returns the agents that can work in a folder. Older hosts don't report the WSL distribution of an agent, so
 * agents without one are used if none matches.
 */
export function agentStatusesForLocation(
  location: ProjectLocation,
  native: readonly AgentStatus[],
  wsl: readonly AgentStatus[],
): readonly AgentStatus[] {
  if (location.kind !== 'wsl') return native
  const own = wsl.filter(({ envDistro }) => envDistro === location.distro)
  return own.length > 0 ? own : wsl.filter(({ envDistro }) => !envDistro)
}
