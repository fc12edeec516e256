import { join } from 'node:path'
import type { HostContext } from '../../hostContext.ts'
import { readHostValue, writeHostValue } from '../../store/hostValues.ts'
import type { AgentDefinition } from '../agentTable.ts'

/**
 * An agent that was installed from the registry, with everything that is
 * needed to run it without the registry.
 */
export type RegistryAgent = Pick<AgentDefinition, 'label' | 'command' | 'args' | 'env'> & {
  version: string
  installedAt: string
  /**
   * The name of the folder into which this version of the agent was installed. Each update gets another
   * folder beside it.
   */
  folder: string
}

type Host = Pick<HostContext, 'store' | 'secrets'>

const REGISTRY_AGENTS = 'acp-registry-agents'
const KIND_PREFIX = 'acp-generic:'

export const registryAgentKind = (id: string): string => KIND_PREFIX + id
export const registryAgentFolder = ({ dataDir }: HostContext, id: string): string =>
  join(dataDir, 'agents', 'registry', id)
export const credentialsScope = (kind: string): string => `agent-credentials:${kind}`

/** Returns the agents that were installed from the registry, by id. */
export function readRegistryAgents({ store }: Host): Map<string, RegistryAgent> {
  return new Map(readHostValue<[string, RegistryAgent][]>(store, REGISTRY_AGENTS))
}

export function writeRegistryAgent(host: Host, id: string, agent: RegistryAgent | undefined): void {
  const agents = readRegistryAgents(host)
  if (agent) agents.set(id, agent)
  else agents.delete(id)
  writeHostValue(host.store, REGISTRY_AGENTS, [...agents])
}

export function defineRegistryAgent(
  id: string,
  { label, command, args, env, version }: RegistryAgent,
): AgentDefinition {
  return { kind: registryAgentKind(id), label, command, args, env, version }
}

/**
 * Adds the agents that were installed from the registry to the table of known agents. They replace agents
 * with the same id.
 */
export function withRegistryAgents(host: Host, table: readonly AgentDefinition[]): AgentDefinition[] {
  const installed = [...readRegistryAgents(host)].map(([id, agent]) => defineRegistryAgent(id, agent))
  const rows = [...table.filter((row) => !installed.some(({ kind }) => kind === row.kind)), ...installed]
  return rows.map((row) =>
    row.kind.startsWith(KIND_PREFIX)
      ? { ...row, secretEnv: host.secrets.read(credentialsScope(row.kind)) }
      : row,
  )
}
