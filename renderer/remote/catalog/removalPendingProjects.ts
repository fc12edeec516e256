import type { Project } from '../../contracts/records/projects/project.ts'

/*
 * Projects that the user has removed. Lists that the host sent before the removal still contain them, and
 * must not restore them.
 */

export interface PendingRemoval {
  project: Project
  /** Whether the host no longer lists the project. */
  isConfirmed: boolean
}

const removals = new Map<string, PendingRemoval>()

export function beginProjectRemoval(project: Project): PendingRemoval {
  const removal = { project, isConfirmed: false }
  removals.set(project.id, removal)
  return removal
}

/**
 * Call when the host didn't remove the project. Returns false if the removal was already confirmed, or if a
 * newer one has replaced it.
 */
export function cancelProjectRemoval(removal: PendingRemoval): boolean {
  const { id } = removal.project
  return !removal.isConfirmed && removals.get(id) === removal && removals.delete(id)
}

/** Call when a project that the user has removed no longer exists on its host. */
export function settlePendingProject(projectId: string): void {
  const removal = removals.get(projectId)
  if (removal) removal.isConfirmed = true
  removals.delete(projectId)
}

/** Confirms the removal of all projects that a host no longer lists, and returns their ids. */
export function settlePendingRemoteProjects(
  remoteServerId: string,
  presentIds: ReadonlySet<string>,
): string[] {
  const gone = removalPendingProjects().flatMap(({ id, remoteServerId: owner }) =>
    owner === remoteServerId && !presentIds.has(id) ? id : [],
  )
  gone.forEach(settlePendingProject)
  return gone
}

/**
 * Returns the host's projects without those that the user has removed. Stores the latest state of the removed
 * ones, to restore them if the removal fails.
 */
export function absorbPendingProjectRows(rows: readonly Project[]): readonly Project[] {
  if (removals.size === 0) return rows
  return rows.filter((row) => {
    const removal = removals.get(row.id)
    if (!removal) return true
    const { mcpServers } = removal.project
    removal.project = !row.mcpServers && mcpServers ? { ...row, mcpServers } : row
    return false
  })
}

export function removalPendingProjects(): Project[] {
  return [...removals.values()].map(({ project }) => project)
}
