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

/** The chosen machine as it was at one render. An action keeps it, and so ends on the machine where it began. */
export type MachineHost = {
  machine: SettingsMachine
  client: AgentRegistryClient
  adapter: AgentHostAdapter
  isOnline: boolean
  project: Project
  wslDistros: string[]
  /** The agents work on the device that shows this window. */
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

/** Of all agents that the host knows in the machine's environment, installed or not. */
export function useMachineStatuses({ desktopId, wslDistro }: SettingsMachine): AgentStatus[] {
  const lists = useHostAgentStatusLists(desktopId)
  return useMemo(() => statusesIn(lists, wslDistro), [lists, wslDistro])
}

/** Makes the host look for one agent again, and gives what it found. */
export const rediscoverKind = (host: MachineHost, kind: string) => readKind(host, kind, 'rediscoverAgents')

/** After something that the host did itself. */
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
