import type { Project } from '../../contracts/records/projects/project.ts'
import { remoteServers } from './state.ts'
import type { RemoteServerStatus } from './types.ts'

/**
 * Whether the machine of a project or thread can't be reached, given the status of its host. This machine is
 * always available.
 */
export function isRemoteServerUnavailable(
  { remoteServerId }: { remoteServerId?: string | undefined },
  status: RemoteServerStatus | undefined,
): boolean {
  return remoteServerId !== undefined && status !== 'online' && status !== 'connecting'
}

/**
 * Whether the project's host is offline, so that nothing new can be started there. Doesn't subscribe to
 * changes.
 */
export function isProjectHostOffline(project: Pick<Project, 'remoteServerId'>): boolean {
  const { runtime } = remoteServers.getState()
  return isRemoteServerUnavailable(project, runtime[project.remoteServerId ?? '']?.status)
}

export function isRemoteProjectSynced(hostProjectId: string, excludedIds: readonly string[] = []): boolean {
  return !excludedIds.includes(hostProjectId)
}
