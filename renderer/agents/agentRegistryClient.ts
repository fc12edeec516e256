import { ignoreFailure } from '../contracts/helpers/ignoreFailure.ts'
import type { CallableName, ProcedurePayload, ProcedureResult } from '../contracts/procedures/catalogue.ts'
import type { InstalledAcpAgent } from '../contracts/records/agents/acpRegistry.ts'
import type { AgentEnvironment } from '../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatusScope } from '../contracts/records/agents/agentStatus.ts'
import { useSharedSettingsStore } from '../contracts/settings/sharedSettingsStore.ts'
import { withClient } from '../remote/clients/withClient.ts'
import { fetchAgentStatuses, setAgentStatuses } from '../remote/connect/agentStatuses.ts'
import { callHost } from '../runtime/bridge.ts'
import { connectionGeneration } from '../runtime/connections/connectionGeneration.ts'
import { callHostByKey } from '../remote/clients/callHostByKey.ts'
import type { AgentStatusLists } from './statuses/agentStatusRecords.ts'
import { detectAgents } from './statuses/detectAgents.ts'
import { useAgentDiscoveryStore } from './statuses/useAgentDiscoveryStore.ts'

/** Manages the agents on one host: either this window's own host or a paired one. */
export type AgentRegistryClient = {
  key: string
  connectionKey: string | undefined
  isRemote: boolean
  callProcedure: <Name extends CallableName>(
    name: Name,
    payload: ProcedurePayload<Name>,
  ) => Promise<ProcedureResult<Name>>
  /** Makes the host search for agents again. Resolves once the stores have the result. */
  rediscoverAgents: (wslDistros: readonly string[], scope?: AgentStatusScope) => Promise<AgentStatusLists>
  /**
   * Refreshes the stores after the host has already updated a status itself, for example after an
   * installation.
   */
  refreshAgentStatuses: AgentRegistryClient['rediscoverAgents']
  recordRegistryInstalls: (installed: readonly InstalledAcpAgent[], changedIds?: readonly string[]) => void
  /** Brings the app to the front after a sign-in, which leaves the browser in front of it. */
  focusAfterAuth: () => void
}

const clients = new Map<string | undefined, AgentRegistryClient>()

/** Returns the same object for the same host, so that effects can depend on it. */
export function agentRegistryClientForHost(hostId: string | undefined): AgentRegistryClient {
  const client = clients.get(hostId) ?? (hostId ? createRemoteClient(hostId) : createLocalClient())
  clients.set(hostId, client)
  return client
}

export const agentRegistryClientForMachine = (machine: { desktopId?: string }) =>
  agentRegistryClientForHost(machine.desktopId)

/**
 * Returns the WSL distributions in which to search for agents. Leaves out those of this machine if the agents
 * are on a paired host.
 */
export function rediscoveryDistros(
  { isRemote }: Pick<AgentRegistryClient, 'isRemote'>,
  environment: AgentEnvironment,
  known: readonly string[],
): string[] {
  return [
    ...new Set([...(isRemote ? [] : known), ...(environment.kind === 'wsl' ? [environment.distro] : [])]),
  ]
}

export const hostAgentKey = (hostKey: string, agentKind: string): string => `${hostKey}\0${agentKind}`

function createLocalClient(): AgentRegistryClient {
  const rediscoverAgents: AgentRegistryClient['rediscoverAgents'] = async (wslDistros, scope) => {
    const { windows, wsl } = await detectAgents(undefined, wslDistros, scope)
    // Update the store now. The host also sends these statuses as events, but they may arrive after this
    // answer.
    for (const status of [...windows, ...wsl]) useAgentDiscoveryStore.getState().mergeAgentStatus(status)
    return { windows, wsl }
  }
  return {
    key: 'local',
    connectionKey: undefined,
    isRemote: false,
    callProcedure: (name, payload) => callHostByKey(undefined, name, payload),
    rediscoverAgents,
    refreshAgentStatuses: rediscoverAgents,
    recordRegistryInstalls: (installed, changedIds) =>
      useSharedSettingsStore.getState().syncAcpRegistryInstalledAgents(installed, changedIds),
    focusAfterAuth: () => ignoreFailure(callHost('focusWindow')),
  }
}

function createRemoteClient(hostId: string): AgentRegistryClient {
  async function readStatuses(): Promise<AgentStatusLists> {
    const generation = connectionGeneration(hostId)
    const statuses = await withClient(hostId, (client) => fetchAgentStatuses(client, client.endpoint))
    if (connectionGeneration(hostId) === generation) setAgentStatuses(hostId, statuses)
    return statuses
  }
  return {
    key: hostId,
    connectionKey: hostId,
    isRemote: true,
    callProcedure: (name, payload) => callHostByKey(hostId, name, payload),
    rediscoverAgents: (wslDistros, scope) => detectAgents(hostId, wslDistros, scope).then(readStatuses),
    refreshAgentStatuses: readStatuses,
    // Nothing to do for a paired host: it records its installations itself, and a sign-in opens the browser
    // on its own screen.
    recordRegistryInstalls: () => undefined,
    focusAfterAuth: () => undefined,
  }
}
