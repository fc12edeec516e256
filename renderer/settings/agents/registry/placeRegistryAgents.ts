import { isVersionNewer } from '../../../agents/runs/versions.ts'
import type { AcpRegistryAgent, InstalledAcpAgent } from '../../../contracts/records/agents/acpRegistry.ts'
import type { AgentEnvironment } from '../../../contracts/records/agents/agentEnvironment.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { matchesWords } from '../../../frame/util/matchesWords.ts'
import { registryAgentKind } from '../actions/registryActions.ts'
import { AGENT_CATALOG } from '../catalog/agentCatalog.ts'

export type PlacedAgent = {
  agent: AcpRegistryAgent
  /** The kind of the built-in version of this agent, if there is one. */
  aliasKind: string | undefined
  hasNativeSupport: boolean
  record: InstalledAcpAgent | undefined
  /**
   * The agent's statuses. There are several if it is installed both from the registry and as a built-in
   * agent.
   */
  statuses: AgentStatus[]
  isFromRegistry: boolean
  installedVersion: string | undefined
  hasUpdate: boolean
}

type Machine = {
  /** The agents that are installed in the environment: the machine itself or one of its WSL distributions. */
  statuses: readonly AgentStatus[]
  /**
   * The registry agents that the host has installed. Undefined for a paired host, which doesn't report them.
   */
  records: Readonly<Record<string, InstalledAcpAgent>> | undefined
  environment: AgentEnvironment
}

const ALIASES = new Map(
  AGENT_CATALOG.flatMap(({ id: kind, acpRegistryAliases = [] }) =>
    acpRegistryAliases.map(({ id, nativeSupport }) => [id, { kind, nativeSupport }] as const),
  ),
)

export const matchesQuery = (query: string, ...texts: (string | undefined)[]): boolean =>
  matchesWords(query, texts.join(' '))

export function placeRegistryAgents(agents: readonly AcpRegistryAgent[], query: string, machine: Machine) {
  const placed = agents
    .filter(({ id, name, description, authors = [] }) =>
      matchesQuery(query, id, name, description, ...authors),
    )
    .map((agent) => place(agent, machine))
    // Hide agents that a built-in one on this page replaces, unless the user installed the registry's
    // version.
    .filter(
      ({ hasNativeSupport, isFromRegistry, record }) =>
        !hasNativeSupport || (isFromRegistry && record?.installKind !== 'first-class'),
    )
  return { installed: placed.filter(isPresent), available: placed.filter((each) => !isPresent(each)) }
}

export const isPresent = ({ isFromRegistry, statuses }: PlacedAgent): boolean =>
  isFromRegistry || statuses.length > 0

function place(agent: AcpRegistryAgent, { statuses, records, environment }: Machine): PlacedAgent {
  const alias = ALIASES.get(agent.id)
  const own = statuses.find(({ kind }) => kind === registryAgentKind(agent.id))
  const stored = Object.values(records ?? {}).find(({ id }) => id === agent.id)
  const recordedVersion = stored && versionIn(stored, environment)
  const record = recordedVersion ? stored : undefined
  const isFromRegistry = records ? record !== undefined : own !== undefined
  const installedVersion = isFromRegistry ? (recordedVersion ?? own?.version) : undefined
  // For built-in agents, the host installs the latest version, which may be newer than the one in the
  // registry. So only a newer version in the registry counts as an update.
  const differs = (version: string) =>
    record?.installKind === 'first-class' ? isVersionNewer(agent.version, version) : agent.version !== version
  return {
    agent,
    aliasKind: alias?.kind,
    hasNativeSupport: alias?.nativeSupport === true,
    record,
    statuses: statuses.filter((status) => status === own || status.kind === alias?.kind),
    isFromRegistry,
    installedVersion,
    hasUpdate: installedVersion !== undefined && differs(installedVersion),
  }
}

/**
 * Returns the version of a registry agent that is installed in an environment. A record without
 * `installations` only contains the version outside WSL.
 */
function versionIn(
  { version, installations }: InstalledAcpAgent,
  environment: AgentEnvironment,
): string | undefined {
  if (environment.kind === 'wsl') return installations?.wsl?.[environment.distro]?.version
  return installations ? installations.native?.version : version
}
