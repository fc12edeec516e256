import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { projectEnvironmentLabel } from '../../projects/machines/useProjectMachines.ts'
import { hostAdapterFor } from '../../remote/adapters/hostAdapterFor.ts'
import { findRemoteServer } from '../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import type { RemoteServersState } from '../../remote/servers/types.ts'
import { environmentTransportParent } from '../../remote/environments/environmentTransportParent.ts'

/** A host that the thread can move to. */
export type TransferTarget = {
  /** Key of the connection to the host. Undefined for this desktop's own host. */
  key: string | undefined
  label: string
  online: boolean
  /** Whether the host can only be reached through this computer. */
  viaThisComputer: boolean
}

export type TransferDestination = { member: Project; target: TransferTarget; hostProjectId: string }

/** The copies of a project on other hosts than the thread's. */
export function transferDestinations(thread: Thread, members: readonly Project[]): Project[] {
  const source = hostAdapterFor(thread)
  if (!source) return []
  return members.filter((member) => {
    const adapter = hostAdapterFor(member)
    if (!adapter || member.disabled || member.location.kind === 'wsl') return false
    return adapter.connectionKey !== source.connectionKey
  })
}

export function transferTargetOf(member: Project): TransferDestination | undefined {
  const adapter = hostAdapterFor(member)
  if (!adapter) return undefined
  const { connectionKey: key, hostId: hostProjectId, isConnected: online } = adapter
  const server = key ? findRemoteServer(remoteServers.getState(), key) : undefined
  const parent = server && environmentTransportParent(server.transport)
  const viaThisComputer = parent?.kind === 'managed'
  return {
    member,
    hostProjectId,
    target: { key, label: projectEnvironmentLabel(member), online, viaThisComputer },
  }
}

export function isTransferTargetOnline(
  { key, online }: TransferTarget,
  runtime: RemoteServersState['runtime'],
): boolean {
  return key === undefined ? online : runtime[key]?.status === 'online'
}
