import { isAgentReady } from '../../agents/chooseDraftAgent.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'

/** An agent with its status in each environment where it was found. */
export type DiscoveredAgentRow = { kind: string; statuses: [AgentStatus, ...AgentStatus[]] }

/** Groups the found agents by kind, in the order in which they were found. */
export function discoveredAgentRows(found: readonly AgentStatus[]): DiscoveredAgentRow[] {
  const rows = new Map<string, DiscoveredAgentRow>()
  for (const status of found.filter(({ installed }) => installed)) {
    const row = rows.get(status.kind)
    if (row) row.statuses.push(status)
    else rows.set(status.kind, { kind: status.kind, statuses: [status] })
  }
  return [...rows.values()]
}

/**
 * Whether only the practice agent was found. It comes with the host and has no model, so the user still needs
 * a real one.
 */
export const isPracticeOnly = (rows: readonly DiscoveredAgentRow[]) =>
  rows.length > 0 && rows.every(({ kind }) => kind === PRACTICE_AGENT_KIND)

/**
 * Whether the user still has something to do: an agent that was found needs its adapter, or none is ready to
 * work.
 */
export const needsDecision = (rows: readonly DiscoveredAgentRow[]) => {
  const statuses = rows.flatMap((row) => row.statuses).filter(({ kind }) => kind !== PRACTICE_AGENT_KIND)
  return (
    statuses.some(({ requiredRegistryAgentId }) => requiredRegistryAgentId) || !statuses.some(isAgentReady)
  )
}
