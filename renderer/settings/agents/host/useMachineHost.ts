import { useMemo } from 'react'
import {
  type AgentRegistryClient,
  agentRegistryClientForMachine,
  rediscoveryDistros,
} from '../../../agents/agentRegistryClient.ts'
import type { AgentStatusLists } from '../../../agents/statuses/agentStatusRecords.ts'
import { useHostAgentStatusLists } from '../../../agents/statuses/hostAgentStatuses.ts'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import type { Project } from '../../../contracts/records/projects/project.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { useAppStore } from '../../../state/app/store.ts'
import type { SettingsMachine } from '../machines/buildSettingsMachines.ts'
import { resolveMachineHomeProject } from '../machines/resolveMachineHomeProject.ts'
import { useProjectWslDistros, useSelectedSettingsMachine } from '../machines/useSettingsMachines.ts'
import { type AgentHostAdapter, createAgentHostAdapter } from './createAgentHostAdapter.ts'
import { useHasWriteScope, useHostCanWrite, useTerminalScopes } from './hostPermissions.ts'

/**
 * The selected machine at the time of a render. An action keeps this object, so it finishes on the machine
 * where it started.
 */
export type MachineHost = {
  machine: SettingsMachine
  client: AgentRegistryClient
  adapter: AgentHostAdapter
  isOnline: boolean
  project: Project
  wslDistros: string[]
  /** Whether the agents run on the device that shows this window. */
  workspaceIsClientDevice: boolean
}

export function useMachineHost(): MachineHost {
  const machine = useSelectedSettingsMachine()
  const client = agentRegistryClientForMachine(machine)
  const canWrite = useHostCanWrite(client.connectionKey)
  const hasWriteScope = useHasWriteScope(client.connectionKey)
  const { canOperateTerminal, canReadTerminal } = useTerminalScopes(client.connectionKey)
  const projects = useAppStore((state) => state.projects)
  const projectDistros = useProjectWslDistros()
  return useMemo(() => {
    const isOnline = machine.status === 'online'
    const project = resolveMachineHomeProject(machine, projects)
    const wslDistros = rediscoveryDistros(client, machine.ref.env, projectDistros)
    const adapter = createAgentHostAdapter({
      host: client,
      isOnline,
      canWrite,
      hasWriteScope,
      canOperateTerminal,
      canReadTerminal,
      machineProject: project,
      machineLabel: machine.label,
      wslDistros,
    })
    const workspaceIsClientDevice = machine.kind === 'local' && !isRemoteHttpWebsocketTransport()
    return { machine, client, adapter, isOnline, project, wslDistros, workspaceIsClientDevice }
  }, [
    machine,
    client,
    canWrite,
    hasWriteScope,
    canOperateTerminal,
    canReadTerminal,
    projects,
    projectDistros,
  ])
}

/**
 * Returns the statuses of all agents that the host supports in the machine's environment, installed or not.
 */
export function useMachineStatuses({ desktopId, wslDistro }: SettingsMachine): AgentStatus[] {
  const lists = useHostAgentStatusLists(desktopId)
  return useMemo(() => statusesIn(lists, wslDistro), [lists, wslDistro])
}

/** Makes the host detect one agent again, and returns its new status. */
export const rediscoverKind = (host: MachineHost, kind: string) => readKind(host, kind, 'rediscoverAgents')

/** Refreshes an agent's status after the host itself has changed the agent. */
export const refreshKind = (host: MachineHost, kind: string) => readKind(host, kind, 'refreshAgentStatuses')

async function readKind(
  { client, machine, wslDistros }: MachineHost,
  kind: string,
  way: 'rediscoverAgents' | 'refreshAgentStatuses',
): Promise<AgentStatus | undefined> {
  const lists = await client[way](wslDistros, { agentKinds: [kind], envs: [machine.ref.env] })
  return statusesIn(lists, machine.wslDistro).find((status) => status.kind === kind)
}

function statusesIn({ windows, wsl }: AgentStatusLists, distro: string | undefined): AgentStatus[] {
  return distro ? wsl.filter(({ envDistro = distro }) => envDistro === distro) : windows
}
