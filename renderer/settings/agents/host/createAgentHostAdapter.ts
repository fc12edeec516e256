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
    /** Stays true while the host is offline, so that unsaved input in a profile isn't lost. */
    canManageProfiles: boolean
    /**
     * Whether secrets in the agent settings can be changed. Secrets in a profile can be edited wherever the
     * profile can.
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
