import type { AgentStatus } from '../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'

/**
 * The agents that can work in a folder, of those that its machine reported. Older hosts don't say in which WSL
 * distribution an agent was found.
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
