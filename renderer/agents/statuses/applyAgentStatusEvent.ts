import { type AgentStatusLists, parseAgentStatusList, sameAgentEnvironment } from './agentStatusRecords.ts'
import { useAgentDiscoveryStore } from './useAgentDiscoveryStore.ts'

export type AgentStatusEvent = {
  type: 'agent-detected' | 'agent-status-updated' | 'windows-agent-statuses' | 'wsl-agent-statuses'
  status?: unknown
  statuses?: unknown
}

/**
 * How long the discovery screen still shows the search as running after it has ended, so that the user sees
 * the last agent appear first.
 */
const BULK_DELAY_MS = 1000

export function applyAgentStatusEvent(event: AgentStatusEvent, { deferFirstLaunchBulk = false } = {}): void {
  const before = useAgentDiscoveryStore.getState()
  if (event.type === 'agent-detected' || event.type === 'agent-status-updated') {
    const [status] = parseAgentStatusList([event.status])
    if (status) before.mergeAgentStatus(status, event.type === 'agent-status-updated')
    return
  }
  if (!Array.isArray(event.statuses)) return

  const statuses = parseAgentStatusList(event.statuses)
  const isWsl = event.type === 'wsl-agent-statuses'
  const setList = isWsl ? before.setWslAgentStatuses : before.setAgentStatuses
  const endsRun = before.inFirstLaunchDiscovery && (before.discoveryScope?.kind === 'wsl') === isWsl
  if (!deferFirstLaunchBulk || !endsRun) return setList(statuses)

  const list = isWsl ? 'wslAgentStatuses' : 'agentStatuses'
  setTimeout(() => {
    // Keep statuses that changed during the delay, for example by a sign-in.
    const newer = useAgentDiscoveryStore.getState()[list].filter((status) => !before[list].includes(status))
    setList(statuses.map((status) => newer.find((other) => sameAgentEnvironment(other, status)) ?? status))
  }, BULK_DELAY_MS)
}

/**
 * Stores the agents that the host has sent to this browser. While the host is still searching, its lists are
 * incomplete, so they are merged into the known ones instead of replacing them.
 */
export function noteAgentStatuses({
  windows,
  wsl,
  detecting,
}: AgentStatusLists & { detecting?: boolean }): void {
  const store = useAgentDiscoveryStore.getState()
  if (detecting) return [...windows, ...wsl].forEach((status) => store.mergeAgentStatus(status, false))
  store.setAgentStatuses(windows)
  store.setWslAgentStatuses(wsl)
}
