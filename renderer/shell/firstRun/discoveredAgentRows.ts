import { isAgentReady } from '../../agents/chooseDraftAgent.ts'
import { PRACTICE_AGENT_KIND } from '../../contracts/records/agents/practiceAgentKind.ts'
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

/** It comes with the host and has no model: whoever has no other still lacks what they came for. */
export const isPracticeOnly = (rows: readonly DiscoveredAgentRow[]) =>
  rows.length > 0 && rows.every(({ kind }) => kind === PRACTICE_AGENT_KIND)

/** Whether the user still has a choice to make before an agent of theirs can work: to install, set up or sign in to one. */
export const needsDecision = (rows: readonly DiscoveredAgentRow[]) => {
  const statuses = rows.flatMap((row) => row.statuses).filter(({ kind }) => kind !== PRACTICE_AGENT_KIND)
  return (
    statuses.some(({ requiredRegistryAgentId }) => requiredRegistryAgentId) || !statuses.some(isAgentReady)
  )
}
