/*
 * Looks up agent statuses by machine and folder. For a project, the machine comes from its remote
 * owner, and the result also carries the file functions for that machine.
 */
import { useHostAgentDetecting, useHostAgentStatuses } from '../../agents/statuses/hostAgentStatuses.ts'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { type HostFileAccess, resolveHostFileAccess } from '../../runtime/values/hostFileAccess.ts'
import { remoteOwnerOf } from '../../runtime/values/remoteIds.ts'

export type ProjectAgentStatuses = Pick<HostFileAccess, 'pickFiles' | 'importFiles'> & {
  agentStatuses: AgentStatus[]
  isDetectingAgents: boolean
}

/** The agents on the project's own machine, and how a composer accesses files there. */
export function useProjectAgentStatuses(project: Project): ProjectAgentStatuses {
  const hostId = remoteOwnerOf(project)?.desktopId
  const { location } = project
  // Only a project with a remote owner is limited to installed agents. Without one, the options
  // stay undefined.
  const options = hostId === undefined ? undefined : installedOnly
  const { pickFiles, importFiles } = resolveHostFileAccess(project)
  // The file functions are spread in conditionally, so a missing one leaves no key in the result.
  return {
    agentStatuses: useHostAgentStatuses(hostId, location, options),
    isDetectingAgents: useHostAgentDetecting(hostId, location),
    ...(pickFiles && { pickFiles }),
    ...(importFiles && { importFiles }),
  }
}

/**
 * Shared by both hooks, so that each render passes the same object instead of a new one.
 */
const installedOnly = { installedOnly: true }

export function useInstalledAgentStatuses({
  remoteServerId,
  projectLocation,
}: {
  remoteServerId?: string
  projectLocation?: ProjectLocation
}): AgentStatus[] {
  return useHostAgentStatuses(remoteServerId, projectLocation, installedOnly)
}
