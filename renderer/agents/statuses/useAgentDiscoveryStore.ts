/*
 * Holds the known agents of one host in two lists, one for the machine itself and one for WSL,
 * together with the state of the current search. Full lists replace a list and raise its revision,
 * whereas single statuses are merged in without raising it. During a search, merged statuses
 * within its scope are also collected for the discovery screen. The initial state is read from the
 * cache, and answers that may be outdated go through `mergeAgentStatusesIfUnchanged`.
 */
import { create } from 'zustand'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { type CachedAgentStatuses, keepAgentStatusCache, readAgentStatusCache } from './agentStatusCache.ts'
import {
  type AgentStatusLists,
  agentStatusListsEqual,
  sameAgentEnvironment,
  upsertAgentStatus,
} from './agentStatusRecords.ts'

/**
 * 'native' covers the agents outside WSL, and 'all' covers these plus the listed distributions.
 */
export type AgentDiscoveryScope =
  | { kind: 'native' }
  | { kind: 'wsl'; distro: string }
  | { kind: 'all'; wslDistros: readonly string[] }

/** A search for installed agents, as shown on the discovery screen. */
type DiscoveryRun = {
  /**
   * Stays true after the scanning has ended, so agents that are reported later still join the run.
   * Also set for searches after the first launch, by `rediscoverAgents`.
   */
  inFirstLaunchDiscovery: boolean
  discoveryScanning: boolean
  /** Whether the user has interacted with the discovery screen, which then doesn't close by itself. */
  discoveryAutoHideCancelled: boolean
  /**
   * Hiding the screen doesn't stop the run.
   */
  discoveryHidden: boolean
  /**
   * `refreshAgentKinds` compares this by reference to notice that another run has begun, so don't
   * copy it during a run.
   */
  discoveryScope: AgentDiscoveryScope | undefined
  /** In the order in which they were found. */
  discoveredAgents: AgentStatus[]
}

export type AgentDiscoveryState = CachedAgentStatuses &
  DiscoveryRun & {
    /** Incremented with each new list of agents, so that late answers to older requests can be detected. */
    nativeRevision: number
    wslRevision: number
    setAgentStatuses: (list: AgentStatus[]) => void
    setWslAgentStatuses: (list: AgentStatus[]) => void
    /**
     * Pass false for `markLoaded` while a search is incomplete. It leaves the loaded flag as it is
     * and never clears it.
     */
    mergeAgentStatus: (status: AgentStatus, markLoaded?: boolean) => void
    removeAgentStatus: (kind: string) => void
    hydrateFromCache: (lists: AgentStatusLists) => void
    beginStartupDiscovery: (scope?: AgentDiscoveryScope) => void
    beginFirstLaunchDiscovery: (scope?: AgentDiscoveryScope) => void
    resetDiscoveredAgents: () => void
    pushDiscoveredAgent: (status: AgentStatus) => void
    setDiscoveryHidden: (isHidden: boolean) => void
  }

/**
 * Leaves out `discoveryHidden` and `discoveredAgents`, so ending a run this way keeps what the
 * screen has found. `noRun` clears these too.
 */
const runEnded = {
  inFirstLaunchDiscovery: false,
  discoveryScanning: false,
  discoveryAutoHideCancelled: false,
  discoveryScope: undefined,
}
const noRun: DiscoveryRun = { ...runEnded, discoveryHidden: false, discoveredAgents: [] }

/** The agents of this window's own host. In a browser, this is the host that the page is connected to. */
export const useAgentDiscoveryStore = create<AgentDiscoveryState>()((set, get) => ({
  ...readAgentStatusCache(),
  ...noRun,
  nativeRevision: 0,
  wslRevision: 0,

  // An equal list keeps the old array, so selectors see no change, but the revision still rises to
  // outdate earlier requests. Scanning ends only for a 'native' or missing scope: with 'all', WSL
  // results are still due, and `rediscoverAgents` ends it.
  setAgentStatuses: (list) =>
    set((state) => ({
      agentStatuses: agentStatusListsEqual(state.agentStatuses, list) ? state.agentStatuses : list,
      nativeRevision: state.nativeRevision + 1,
      windowsLoaded: true,
      hasCompletedDiscovery: true,
      discoveryScanning: state.discoveryScanning && (state.discoveryScope?.kind ?? 'native') !== 'native',
    })),

  // Ends the scanning only for a 'wsl' scope, and unlike `setAgentStatuses` leaves
  // `hasCompletedDiscovery` alone.
  setWslAgentStatuses: (list) =>
    set((state) => ({
      wslAgentStatuses: agentStatusListsEqual(state.wslAgentStatuses, list) ? state.wslAgentStatuses : list,
      wslRevision: state.wslRevision + 1,
      wslLoaded: true,
      discoveryScanning: state.discoveryScanning && state.discoveryScope?.kind !== 'wsl',
    })),

  mergeAgentStatus: (status, markLoaded = true) =>
    set((state) => {
      // An agent already on the discovery screen is updated even after the run has ended. Others
      // are added only if they belong to the current run.
      const isDiscovered =
        state.discoveredAgents.some((other) => sameAgentEnvironment(other, status)) ||
        belongsToRun(state, status)
      return {
        ...(status.envKind === 'wsl'
          ? {
              wslAgentStatuses: upsertAgentStatus(state.wslAgentStatuses, status),
              wslLoaded: markLoaded || state.wslLoaded,
            }
          : {
              agentStatuses: upsertAgentStatus(state.agentStatuses, status),
              windowsLoaded: markLoaded || state.windowsLoaded,
            }),
        ...(isDiscovered && { discoveredAgents: upsertAgentStatus(state.discoveredAgents, status) }),
      }
    }),

  // Removes the agent from every environment. Returns early if there is none, because filtering
  // would create new arrays and notify subscribers for nothing.
  removeAgentStatus(kind) {
    const { agentStatuses, wslAgentStatuses, discoveredAgents } = get()
    const isOther = (status: AgentStatus) => status.kind !== kind
    if ([...agentStatuses, ...wslAgentStatuses, ...discoveredAgents].every(isOther)) return
    set({
      agentStatuses: agentStatuses.filter(isOther),
      wslAgentStatuses: wslAgentStatuses.filter(isOther),
      discoveredAgents: discoveredAgents.filter(isOther),
    })
  },

  // Raises both revisions, so that answers requested before the lists were restored are discarded.
  hydrateFromCache: ({ windows, wsl }) =>
    set((state) => ({
      ...runEnded,
      agentStatuses: windows,
      wslAgentStatuses: wsl,
      windowsLoaded: true,
      wslLoaded: true,
      nativeRevision: state.nativeRevision + 1,
      wslRevision: state.wslRevision + 1,
      hasCompletedDiscovery: true,
    })),

  // After a completed discovery no run is started. A 'wsl' scope then only marks that list as
  // loading again until new statuses arrive.
  beginStartupDiscovery(scope) {
    if (!get().hasCompletedDiscovery) get().beginFirstLaunchDiscovery(scope)
    else if (scope?.kind === 'wsl' && get().wslLoaded) set({ wslLoaded: false })
  },

  beginFirstLaunchDiscovery(scope = { kind: 'native' }) {
    // A loaded native list needs no run, and the current state stays untouched. The other scopes
    // start one regardless.
    if (scope.kind === 'native' && get().windowsLoaded) return
    set({
      ...noRun,
      inFirstLaunchDiscovery: true,
      discoveryScanning: true,
      discoveryScope: scope,
      ...(scope.kind === 'wsl' && { wslLoaded: false }),
    })
  },

  // Clears the whole run, including its scope and scanning state, but not the agent lists or their
  // revisions.
  resetDiscoveredAgents: () => set(noRun),

  // Ignores agents that are reported outside a run or its scope.
  pushDiscoveredAgent(status) {
    if (belongsToRun(get(), status))
      set({ discoveredAgents: upsertAgentStatus(get().discoveredAgents, status) })
  },

  setDiscoveryHidden: (discoveryHidden) => set({ discoveryHidden }),
}))

keepAgentStatusCache(useAgentDiscoveryStore)

/**
 * Whether the agents are still loading, either inside WSL or on the machine itself. Also accepts a project's
 * location.
 */
export function isAgentScopeLoading(state: AgentDiscoveryState, scope: { kind: string }): boolean {
  return scope.kind === 'wsl' ? !state.wslLoaded : !state.windowsLoaded
}

/**
 * With the scope 'all' and the distribution 'B', agents on the machine itself and in 'B' match,
 * but one in 'A' doesn't. An undefined scope matches every agent outside WSL.
 */
export function matchesDiscoveryScope(
  { envKind, envDistro = '' }: AgentStatus,
  scope: AgentDiscoveryScope | undefined,
): boolean {
  if (envKind !== 'wsl') return scope?.kind !== 'wsl'
  return scope?.kind === 'all'
    ? scope.wslDistros.includes(envDistro)
    : scope?.kind === 'wsl' && scope.distro === envDistro
}

/**
 * Stores the agent statuses that a host has returned. `before` is the store's state when they were requested.
 * Agents that have changed since then are skipped, because the store has their newer status.
 */
export function mergeAgentStatusesIfUnchanged(
  { windows, wsl }: AgentStatusLists,
  before: AgentDiscoveryState,
): void {
  for (const status of [...windows, ...wsl]) {
    // Read again for each status, because the previous merge has changed the store. Those merges
    // don't raise the revision, so they don't block the statuses that follow.
    const now = useAgentDiscoveryStore.getState()
    const [revision, list] =
      status.envKind === 'wsl'
        ? (['wslRevision', 'wslAgentStatuses'] as const)
        : (['nativeRevision', 'agentStatuses'] as const)
    const entryIn = (state: AgentDiscoveryState) =>
      state[list].find((other) => sameAgentEnvironment(other, status))
    // The revision catches replaced lists, and the entry, compared by reference, catches single
    // updates. An agent that is missing from both states gives undefined twice and is added.
    if (now[revision] === before[revision] && entryIn(now) === entryIn(before))
      now.mergeAgentStatus(status, false)
  }
}

function belongsToRun(
  { inFirstLaunchDiscovery, discoveryScope }: DiscoveryRun,
  status: AgentStatus,
): boolean {
  // The first check is needed because an undefined scope would match native agents even without a
  // run.
  return inFirstLaunchDiscovery && matchesDiscoveryScope(status, discoveryScope)
}
