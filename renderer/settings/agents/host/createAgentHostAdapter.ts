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
  /** Says to a terminal run which machine is meant. */
  machineProject?: Project
  machineLabel: string
}

/** The host of the machine that an agent page shows. The same for this desktop and for a paired host. */
export type AgentHostAdapter = Machine &
  AgentWrites &
  Pick<AgentRegistryClient, 'key' | 'connectionKey' | 'isRemote' | 'callProcedure'> & {
    canWrite: boolean
    /** Stays while the host is away, and with it what was typed into a profile. */
    canManageProfiles: boolean
    /** Of secret agent settings. A profile's variables can be edited wherever profiles can. */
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
