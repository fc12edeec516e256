import { create } from 'zustand'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import {
  type AgentEnvironment,
  agentEnvironmentKey,
  agentStatusEnvironment,
} from '../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { listProjectWslDistros } from '../../projects/listProjectWslDistros.ts'
import { callHost } from '../../runtime/bridge.ts'
import { type AgentStatusLists, sameAgentEnvironment } from './agentStatusRecords.ts'
import { detectAgents } from './detectAgents.ts'
import { getHostAgentStatusLists } from './hostAgentStatuses.ts'
import { useAgentDiscoveryStore as store } from './useAgentDiscoveryStore.ts'

/**
 * How long the discovery screen still shows the search as running after it has ended, so that the user sees
 * the last agent appear first.
 */
const SETTLE_MS = 1000

/** Incremented when a search is started or stopped. Results of earlier searches are ignored. */
let currentRun = 0
let listsBeforeRun: AgentStatusLists | undefined

/** Searches for all agents again, on the machine itself and in these WSL distributions. */
export async function rediscoverAgents(
  wslDistros: readonly string[],
  { background = false } = {},
): Promise<void> {
  const { inFirstLaunchDiscovery, discoveryScanning, beginFirstLaunchDiscovery, setDiscoveryHidden } =
    store.getState()
  if (inFirstLaunchDiscovery && (discoveryScanning || !background)) return setDiscoveryHidden(background)

  const run = ++currentRun
  listsBeforeRun = getHostAgentStatusLists(undefined)
  beginFirstLaunchDiscovery({ kind: 'all', wslDistros })
  setDiscoveryHidden(background)
  try {
    const { windows, wsl } = await detectAgents(undefined, wslDistros)
    if (run !== currentRun) return
    const { wslAgentStatuses, setAgentStatuses, setWslAgentStatuses, pushDiscoveredAgent } = store.getState()
    const elsewhere = wslAgentStatuses.filter(({ envDistro = '' }) => !wslDistros.includes(envDistro))
    setAgentStatuses(windows)
    setWslAgentStatuses([
      ...elsewhere,
      ...wsl.filter((status) => !elsewhere.some((kept) => sameAgentEnvironment(kept, status))),
    ])
    // Some hosts only report agents after the search, so add them to the discovery screen here.
    for (const status of [...windows, ...wsl]) if (status.installed) pushDiscoveredAgent(status)
  } catch (error) {
    if (run === currentRun) throw error
  } finally {
    await new Promise((resolve) => setTimeout(resolve, SETTLE_MS))
    if (run === currentRun) {
      listsBeforeRun = undefined
      store.setState({ discoveryScanning: false })
    }
  }
}

/**
 * Searches for these agents again, each where it was found: on the machine itself or in a WSL distribution.
 * If `kind` is set, also searches for that agent in all of these places.
 */
export async function refreshAgentKinds(statuses: readonly AgentStatus[], kind?: string): Promise<void> {
  if (statuses.length === 0) return
  const { inFirstLaunchDiscovery, discoveryScope } = store.getState()
  if (inFirstLaunchDiscovery) store.setState({ discoveryAutoHideCancelled: true })
  const run = currentRun

  for (const scope of groupByEnvironments(statuses, kind)) {
    const distros = scope.envs.flatMap((environment) =>
      environment.kind === 'wsl' ? environment.distro : [],
    )
    const allDistros = [...new Set([...listProjectWslDistros(), ...distros])]
    // On failure, keep the known statuses.
    const answer = await detectAgents(undefined, allDistros, scope).catch(() => undefined)
    if (
      !answer ||
      !inFirstLaunchDiscovery ||
      run !== currentRun ||
      store.getState().discoveryScope !== discoveryScope
    )
      continue
    const keys = scope.envs.map(agentEnvironmentKey)
    for (const status of [...answer.windows, ...answer.wsl]) {
      const { discoveredAgents, pushDiscoveredAgent } = store.getState()
      const wasSought = scope.agentKinds.includes(status.kind) && keys.includes(environmentKeyOf(status))
      if (wasSought && !discoveredAgents.some((other) => sameAgentEnvironment(other, status)))
        pushDiscoveredAgent(status)
    }
  }
}

/** Stops the search for agents, and restores the lists of agents from before the search. */
export function stopAgentDiscovery(): void {
  const run = ++currentRun
  const lists = listsBeforeRun ?? getHostAgentStatusLists(undefined)
  listsBeforeRun = undefined
  store.getState().resetDiscoveredAgents()
  store.getState().hydrateFromCache(lists)
  // Ignore a failure to stop the host's search, because it ends by itself.
  ignoreFailure(
    callHost('cancelAgentDiscovery').then(({ windows, wsl }) => {
      if (run === currentRun)
        for (const status of [...windows, ...wsl]) store.getState().mergeAgentStatus(status)
    }),
  )
}

/** The paired hosts that are currently searching for agents. Maps a host's connection key to its name. */
export const useRemoteDiscoveryStore = create<{ running: ReadonlyMap<string, string> }>(() => ({
  running: new Map(),
}))

export async function runRemoteDiscovery(
  key: string,
  label: string,
  task: () => Promise<unknown>,
): Promise<void> {
  if (useRemoteDiscoveryStore.getState().running.has(key)) return
  useRemoteDiscoveryStore.setState(({ running }) => ({ running: new Map(running).set(key, label) }))
  try {
    await task()
  } finally {
    useRemoteDiscoveryStore.setState(({ running }) => ({
      running: new Map([...running].filter(([other]) => other !== key)),
    }))
  }
}

/**
 * Groups the agents by the places (the machine itself or WSL distributions) in which to search, so that each
 * group needs only one request.
 */
function groupByEnvironments(statuses: readonly AgentStatus[], furtherKind: string | undefined) {
  const requests = new Map<string, { agentKinds: string[]; envs: AgentEnvironment[] }>()
  for (const kind of new Set([
    ...statuses.map((status) => status.kind),
    ...(furtherKind ? [furtherKind] : []),
  ])) {
    const own = statuses.filter((status) => status.kind === kind)
    const places = new Map(
      (own.length > 0 ? own : statuses).map((status) => [
        environmentKeyOf(status),
        agentStatusEnvironment(status),
      ]),
    )
    const key = JSON.stringify([...places.keys()].sort())
    requests.set(key, {
      agentKinds: [...(requests.get(key)?.agentKinds ?? []), kind],
      envs: [...places.values()],
    })
  }
  return [...requests.values()]
}

const environmentKeyOf = (status: AgentStatus) => agentEnvironmentKey(agentStatusEnvironment(status))
