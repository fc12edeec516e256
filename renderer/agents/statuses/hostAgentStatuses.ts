import { useShallow } from 'zustand/react/shallow'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { agentStatusesForLocation } from '../agentStatusesForLocation.ts'
import type { AgentStatusLists } from './agentStatusRecords.ts'
import {
  type AgentDiscoveryScope,
  type AgentDiscoveryState,
  isAgentScopeLoading,
  useAgentDiscoveryStore,
} from './useAgentDiscoveryStore.ts'

/*
 * The agents of any host. A host is identified by its connection key (`remoteServerId`); undefined stands for
 * this window's own host.
 */

const noStatuses: AgentStatus[] = []
const noLists: AgentStatusLists = { windows: noStatuses, wsl: noStatuses }

export function getHostAgentStatusLists(hostId: string | undefined): AgentStatusLists {
  if (!hostId) return localLists(useAgentDiscoveryStore.getState())
  return remoteServers.getState().runtime[hostId]?.agentStatuses ?? noLists
}

export function useHostAgentStatusLists(hostId: string | undefined): AgentStatusLists {
  const local = useAgentDiscoveryStore(useShallow((state) => (hostId ? noLists : localLists(state))))
  const paired = remoteServers((state) => (hostId ? state.runtime[hostId]?.agentStatuses : undefined))
  return paired ?? local
}

/** Returns the agents that can work in a folder. */
export function useHostAgentStatuses(
  hostId: string | undefined,
  location: ProjectLocation | undefined,
  { installedOnly = false }: { installedOnly?: boolean } = {},
): AgentStatus[] {
  const lists = useHostAgentStatusLists(hostId ?? location?.remoteServerId)
  const statuses = selectAgentStatusesForLocation(lists, location, installedOnly)
  // Callers often pass a new location object, so return the same list until its agents change.
  return useShallow((list: AgentStatus[]) => list)(statuses)
}

/** Whether the host is still searching for agents. */
export function useHostAgentDetecting(
  hostId: string | undefined,
  scope?: AgentDiscoveryScope | ProjectLocation,
): boolean {
  const isLocalLoading = useAgentDiscoveryStore(
    (state) => !hostId && scope !== undefined && isAgentScopeLoading(state, scope),
  )
  const isPairedLoading = remoteServers(({ runtime }) => {
    const host = hostId ? runtime[hostId] : undefined
    return host?.status === 'connecting' || host?.agentStatuses?.detecting === true
  })
  return isLocalLoading || isPairedLoading
}

export function selectAgentStatusesForLocation(
  { windows, wsl }: AgentStatusLists,
  location: ProjectLocation | undefined,
  installedOnly = false,
): AgentStatus[] {
  if (!location) return noStatuses
  return agentStatusesForLocation(location, windows, wsl).filter(
    ({ installed }) => installed || !installedOnly,
  )
}

/**
 * Returns the installed agents without duplicates. If both lists contain an agent, the first list's status is
 * used.
 */
export function mergeInstalledAgentStatuses(
  first: readonly AgentStatus[],
  second: readonly AgentStatus[],
): AgentStatus[] {
  const merged = first.filter(({ installed }) => installed)
  for (const status of second) {
    if (status.installed && !merged.some(({ kind }) => kind === status.kind)) merged.push(status)
  }
  return merged
}

const localLists = (state: AgentDiscoveryState) => ({
  windows: state.agentStatuses,
  wsl: state.wslAgentStatuses,
})
