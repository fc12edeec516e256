import type { Project } from '../../contracts/records/projects/project.ts'
import { remoteServers } from './state.ts'
import type { RemoteServerStatus } from './types.ts'

/** Whether a machine is out of reach, given how its connection stands. This machine never is. */
export function isRemoteServerUnavailable(
  { remoteServerId }: { remoteServerId?: string | undefined },
  status: RemoteServerStatus | undefined,
): boolean {
  return remoteServerId !== undefined && status !== 'online' && status !== 'connecting'
}

/** Nothing new can be started in the project now. Ask again when the hosts change. */
export function isProjectHostOffline(project: Pick<Project, 'remoteServerId'>): boolean {
  const { runtime } = remoteServers.getState()
  return isRemoteServerUnavailable(project, runtime[project.remoteServerId ?? '']?.status)
}

export function isRemoteProjectSynced(hostProjectId: string, excludedIds: readonly string[] = []): boolean {
  return !excludedIds.includes(hostProjectId)
}
