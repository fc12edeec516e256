import { formatMachineKey, type MachineRef } from '../../contracts/helpers/machineKey.ts'
import { locationEnvironment } from '../../contracts/records/agents/agentEnvironment.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { remoteServerConnectionKey } from '../../remote/servers/remoteServerConnectionKey.ts'
import type { RemoteServer, RemoteServerStatus } from '../../remote/servers/types.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { machineRefLabel, stripDesktopLabelPrefix } from './machineLabels.ts'

export type PlacedProject = Pick<Project, 'location' | 'remoteServerId' | 'remoteId'>

/** Whether a project is on a paired machine, and the status of that machine. */
export type ProjectRemoteInfo = {
  isRemote: boolean
  serverName?: string | undefined
  status?: RemoteServerStatus | undefined
  /** Whether this is the only host that the window shows. */
  isOnlyHost?: boolean
}

export type MachineStatus = 'online' | 'connecting' | 'offline'

export type Machine = {
  /** The machine's key, as returned by `projectEnvironmentKey`. */
  id: string
  ref: MachineRef
  kind: 'local' | 'local-wsl' | 'remote' | 'remote-wsl'
  label: string
  status: MachineStatus
  desktopId?: string
  wslDistro?: string
}

export type MachineEntry = { machine: Machine; project: Project; isHostNamed: boolean }

export function projectConnectionKey(project: PlacedProject): string | undefined {
  return project.remoteServerId ?? project.location.remoteServerId
}

export function isLocalProject(project: PlacedProject): boolean {
  return projectConnectionKey(project) === undefined
}

/** Returns a key for the project's machine. Each WSL distribution counts as a separate machine. */
export function projectEnvironmentKey(project: PlacedProject): string {
  return formatMachineKey(machineRefOf(project))
}

export function findServer(servers: readonly RemoteServer[], connectionKey: string | null | undefined) {
  return servers.find((server) => remoteServerConnectionKey(server) === connectionKey)
}

export function projectRemoteInfo(
  project: PlacedProject | undefined,
  servers: readonly RemoteServer[],
  statuses: Readonly<Record<string, RemoteServerStatus>>,
): ProjectRemoteInfo {
  const key = project && projectConnectionKey(project)
  if (!project || key === undefined) return { isRemote: false }
  const server = findServer(servers, key)
  return {
    isRemote: Boolean(
      (project.remoteServerId && project.remoteId) || project.location.remoteServerId || server,
    ),
    serverName: server && stripDesktopLabelPrefix(server.label),
    status: statuses[key],
    isOnlyHost: isOnlyHost(servers),
  }
}

/** Whether the window shows a single host, whose name the user doesn't need. */
export const isOnlyHost = (servers: readonly RemoteServer[]): boolean =>
  servers.length === 1 && isRemoteHttpWebsocketTransport()

/**
 * Whether to show the host's name. If there is only one host, its name is shown only if it is offline or has
 * the status `error`.
 */
export const isHostWorthNaming = ({ isRemote, isOnlyHost, status }: ProjectRemoteInfo): boolean =>
  isRemote && (!isOnlyHost || status === 'offline' || status === 'error')

/**
 * Returns the status of the machine. `error` counts as online, because the host has usually answered. But a
 * machine behind another host also has this status if that host can't connect to it.
 */
export function machineStatusOf({ isRemote, status }: ProjectRemoteInfo): MachineStatus {
  if (!isRemote || status === 'online' || status === 'error') return 'online'
  return status ?? 'offline'
}

export function machineOfProject(project: PlacedProject, info: ProjectRemoteInfo): Machine {
  const ref = machineRefOf(project)
  return {
    id: formatMachineKey(ref),
    ref,
    kind: ref.env.kind === 'wsl' ? `${ref.host}-wsl` : ref.host,
    label: environmentLabelOf(project, info.serverName),
    status: machineStatusOf(info),
    ...(ref.host === 'remote' && { desktopId: ref.desktopId }),
    ...(ref.env.kind === 'wsl' && { wslDistro: ref.env.distro }),
  }
}

export function environmentLabelOf(project: PlacedProject, serverName: string | undefined): string {
  return machineRefLabel(machineRefOf(project), { remoteName: (desktopId) => serverName ?? desktopId })
}

export function machineShortLabel(machine: Machine): string {
  return (machine.kind === 'local-wsl' && machine.wslDistro) || machine.label
}

function machineRefOf(project: PlacedProject): MachineRef {
  const env = locationEnvironment(project.location)
  const desktopId = projectConnectionKey(project)
  return desktopId ? { host: 'remote', desktopId, env } : { host: 'local', env }
}
