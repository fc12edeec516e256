import type { Project } from '../../../contracts/records/projects/project.ts'

/** Whether a project, thread or location is on the host that serves this window. */
export function isOnThisHost({ remoteServerId }: { remoteServerId?: string | undefined }): boolean {
  return !remoteServerId
}

export function isFullyOnThisHost(project: Project): boolean {
  return isOnThisHost(project) && isOnThisHost(project.location)
}
