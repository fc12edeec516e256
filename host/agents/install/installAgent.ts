import { ignoreFailure } from '../../../renderer/contracts/helpers/ignoreFailure.ts'
import type { InstalledAcpAgent } from '../../../renderer/contracts/records/agents/acpRegistry.ts'
import type { HostContext } from '../../hostContext.ts'
import { saveSettings } from '../../settings/saveSettings.ts'
import { readRegistryAgents, registryAgentKind } from '../acpRegistry/registryAgents.ts'
import type { AgentRegistry } from '../agentRegistry.ts'
import { AGENTS, type AgentDefinition } from '../agentTable.ts'
import type { AgentInstaller, Installable } from './agentInstaller.ts'
import { readOwnCopies } from './ownCopies.ts'

export const INSTALLABLE = AGENTS.filter(
  (agent: AgentDefinition): agent is Installable => agent.npm !== undefined,
)

/**
 * Returns the built-in definition of an agent, also for a profile of that agent, if the host can install it.
 * Clients can't choose any other package.
 */
export const installable = (agentKind: string) =>
  INSTALLABLE.find(({ kind }) => `${agentKind}:`.startsWith(`${kind}:`))

/** Installs adapters, the programs that connect some agents to the host, for the agents that lack them. */
export type Adapters = {
  isMissing(agentKind: string): boolean
  /**
   * Installs the program that connects this agent to the host, if it is missing. Resolves once threads can
   * start the agent.
   */
  provide(agentKind: string): Promise<void>
}

export function createAdapters(
  host: HostContext,
  agents: AgentRegistry,
  installer: AgentInstaller,
): Adapters {
  const running = new Map<string, Promise<void>>()

  /**
   * Installs an agent's adapter. Doesn't wait until the host has found out what the agent offers, which takes
   * some seconds more.
   */
  function install(definition: Installable): Promise<void> {
    const { kind } = definition
    const installed = installer.install(definition).finally(() => running.delete(kind))
    running.set(kind, installed)
    ignoreFailure(
      agents.whileInstalling(kind, async () => {
        await installed
        await noteInstalled(host, agents, kind)
      }),
    )
    return installed
  }

  const isMissing = (agentKind: string) =>
    agents.lacksAdapter(agentKind) && installable(agentKind) !== undefined
  return {
    isMissing,
    async provide(agentKind) {
      const definition = installable(agentKind)
      if (definition && isMissing(agentKind)) await (running.get(definition.kind) ?? install(definition))
    },
  }
}

/**
 * Stores the list of installed agents in the settings, from which the windows on this machine read it. The
 * host does this itself, because another client may have installed or removed the agent.
 */
export async function noteInstalled(host: HostContext, agents: AgentRegistry, kind: string) {
  const installed = listInstalled(host)
  const acpRegistryInstalledAgents = Object.fromEntries(installed.map((agent) => [agent.id, agent]))
  saveSettings(host, { ...host.settings.read(), acpRegistryInstalledAgents })
  await agents.refresh([kind])
  return { installed }
}

export function listInstalled(host: HostContext): InstalledAcpAgent[] {
  const copies = readOwnCopies(host)
  const rows = INSTALLABLE.flatMap(({ kind, label, registryId }): InstalledAcpAgent[] => {
    const copy = copies[kind]
    if (!copy || !registryId) return []
    const { version, installedAt } = copy
    return [
      { id: registryId, name: label, version, installedAt, adapterKind: kind, installKind: 'first-class' },
    ]
  })
  const listed = [...readRegistryAgents(host)].map(
    ([id, { label, version, installedAt }]): InstalledAcpAgent => ({
      id,
      name: label,
      version,
      installedAt,
      adapterKind: registryAgentKind(id),
      installKind: 'generic',
    }),
  )
  return [...rows, ...listed]
}
