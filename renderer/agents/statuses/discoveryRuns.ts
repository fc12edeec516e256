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

/** Lets the discovery screen show the last agent that was found. */
const SETTLE_MS = 1000

/** Raised by every rediscovery and every stop; an answer to an earlier run changes nothing. */
let currentRun = 0
let listsBeforeRun: AgentStatusLists | undefined

/** Looks for all agents again, on the machine itself and in these distributions. */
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
    // Not every host tells of each agent as it finds it.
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

/** Looks again for the kinds of these statuses, each where it was found. A further `kind` is sought in all those places. */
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
    // What was known of these agents stays.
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

/** Ends the run, and returns the lists to what they were before it. */
export function stopAgentDiscovery(): void {
  const run = ++currentRun
  const lists = listsBeforeRun ?? getHostAgentStatusLists(undefined)
  listsBeforeRun = undefined
  store.getState().resetDiscoveredAgents()
  store.getState().hydrateFromCache(lists)
  // A host that can't be stopped ends its search by itself.
  ignoreFailure(
    callHost('cancelAgentDiscovery').then(({ windows, wsl }) => {
      if (run === currentRun)
        for (const status of [...windows, ...wsl]) store.getState().mergeAgentStatus(status)
    }),
  )
}

/** The discoveries that run on paired hosts: connection key to the host's name. */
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

/** Kinds that are sought in the same places share one request. */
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
