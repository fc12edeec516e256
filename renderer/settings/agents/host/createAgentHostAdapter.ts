import type { AgentRegistryClient } from '../../../agents/agentRegistryClient.ts'
import type { AgentStatusLists } from '../../../agents/statuses/agentStatusRecords.ts'
import type { AgentStatusScope } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import type { AgentWrites } from './agentWrites.ts'
import { localAgentWrites } from './localAgentWrites.ts'
import { pairedAgentWrites } from './pairedAgentWrites.ts'

type Machine = {
  isOnline: boolean
  canOperateTerminal?: boolean
  canReadTerminal?: boolean
  /** Selects the machine on which a terminal command runs. */
  machineProject?: Project
  machineLabel: string
}

/**
 * The host of the machine that an agent page shows. Works the same for this window's own host and for a
 * paired one.
 */
export type AgentHostAdapter = Machine &
  AgentWrites &
  Pick<AgentRegistryClient, 'key' | 'connectionKey' | 'isRemote' | 'callProcedure'> & {
    canWrite: boolean
    /**
     * Stays true while the host is offline. Otherwise, the form of a profile would disappear, and the user's
     * unsaved input with it.
     */
    canManageProfiles: boolean
    /**
     * Whether the user can change the secrets in the agent's settings, which only works on this window's own
     * host. Secrets in profiles don't depend on this.
     */
    canEditSecrets: boolean
    rediscoverAgents: (wslDistros?: readonly string[], scope?: AgentStatusScope) => Promise<AgentStatusLists>
  }

type Options = Machine & {
  host: AgentRegistryClient
  canWrite?: boolean
  hasWriteScope?: boolean
  wslDistros: readonly string[]
}

export function createAgentHostAdapter({
  host,
  canWrite = true,
  hasWriteScope = canWrite,
  wslDistros,
  ...machine
}: Options): AgentHostAdapter {
  const { key, connectionKey, isRemote, callProcedure } = host
  return {
    ...machine,
    ...(connectionKey ? pairedAgentWrites(connectionKey) : localAgentWrites),
    key,
    connectionKey,
    isRemote,
    canWrite,
    canManageProfiles: !isRemote || hasWriteScope,
    canEditSecrets: !isRemote,
    callProcedure,
    rediscoverAgents: (distros = wslDistros, scope) => host.rediscoverAgents([...distros], scope),
  }
}
