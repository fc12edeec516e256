import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'

/** One agent, with what was found of it in each environment. */
export type DiscoveredAgentRow = { kind: string; statuses: [AgentStatus, ...AgentStatus[]] }

/** In the order in which they were found. */
export function discoveredAgentRows(found: readonly AgentStatus[]): DiscoveredAgentRow[] {
  const rows = new Map<string, DiscoveredAgentRow>()
  for (const status of found.filter(({ installed }) => installed)) {
    const row = rows.get(status.kind)
    if (row) row.statuses.push(status)
    else rows.set(status.kind, { kind: status.kind, statuses: [status] })
  }
  return [...rows.values()]
}
