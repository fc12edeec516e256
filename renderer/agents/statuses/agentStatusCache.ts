import type { StoreApi } from 'zustand'
import { shallow } from 'zustand/shallow'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { parseAgentStatusSnapshot, stripSlashCommands } from './agentStatusRecords.ts'

const KEY = 'quorvane-agent-statuses-v1'
const STORE_VERSION = 80
/**
 * Add this to the version of this store to get the version of the format for agent statuses. Both versions
 * are always raised together.
 */
const FORMAT_AHEAD_BY = 4

export type CachedAgentStatuses = {
  agentStatuses: AgentStatus[]
  wslAgentStatuses: AgentStatus[]
  windowsLoaded: boolean
  wslLoaded: boolean
  /** Whether a host has ever sent a list of agents. If so, the discovery screen no longer opens by itself. */
  hasCompletedDiscovery: boolean
}

/**
 * Reads the agents from the last session. If an older version of the app stored them, the valid ones are
 * returned, but the lists are marked as not loaded yet.
 */
export function readAgentStatusCache(): CachedAgentStatuses {
  const record = readStoredJson(KEY)
  const { state, version } = isRecord(record) ? record : {}
  const stored = isRecord(state) ? state : {}
  const { statuses } = parseAgentStatusSnapshot({
    version: Number(version) + FORMAT_AHEAD_BY,
    windows: stored.agentStatuses,
    wsl: stored.wslAgentStatuses,
  })
  const isCurrent = version === STORE_VERSION && statuses.fromCache
  const hadAgents = Array.isArray(stored.agentStatuses) && stored.agentStatuses.length > 0
  return {
    agentStatuses: statuses.windows,
    wslAgentStatuses: statuses.wsl,
    windowsLoaded: isCurrent && stored.windowsLoaded === true,
    wslLoaded: isCurrent && stored.wslLoaded === true,
    hasCompletedDiscovery:
      stored.hasCompletedDiscovery === true || stored.windowsLoaded === true || hadAgents,
  }
}

/** Writes the cache only if a stored field has changed, because the lists may contain thousands of models. */
export function keepAgentStatusCache(store: Pick<StoreApi<CachedAgentStatuses>, 'subscribe'>): void {
  store.subscribe((next, previous) => {
    const kept = pickCached(next)
    if (shallow(kept, pickCached(previous))) return
    const agentStatuses = kept.agentStatuses.map(stripSlashCommands)
    const wslAgentStatuses = kept.wslAgentStatuses.map(stripSlashCommands)
    writeStoredJson(KEY, { state: { ...kept, agentStatuses, wslAgentStatuses }, version: STORE_VERSION })
  })
}

function pickCached(state: CachedAgentStatuses): CachedAgentStatuses {
  const { agentStatuses, wslAgentStatuses, windowsLoaded, wslLoaded, hasCompletedDiscovery } = state
  return { agentStatuses, wslAgentStatuses, windowsLoaded, wslLoaded, hasCompletedDiscovery }
}
