import type { StoreApi } from 'zustand'
import { shallow } from 'zustand/shallow'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { parseAgentStatusSnapshot, stripSlashCommands } from './agentStatusRecords.ts'

const KEY = 'quorvane-agent-statuses-v1'
const STORE_VERSION = 80
/** The store's versions and those of the statuses' format have been raised together since they were this far apart. */
const FORMAT_AHEAD_BY = 4

export type CachedAgentStatuses = {
  agentStatuses: AgentStatus[]
  wslAgentStatuses: AgentStatus[]
  windowsLoaded: boolean
  wslLoaded: boolean
  /** A first list has arrived once, so the discovery screen does not open by itself again. */
  hasCompletedDiscovery: boolean
}

/** What the last session knew. Lists of an older version are shown as far as they hold, but don't count as loaded. */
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

/** Writes only when something that is kept has changed: the lists may hold thousands of models. */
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
