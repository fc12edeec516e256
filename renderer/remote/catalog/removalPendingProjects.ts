import type { Project } from '../../contracts/records/projects/project.ts'

/*
 * Projects that the user removed. A list of the host's that is older than the removal still has them, and must not
 * bring them back.
 */

export interface PendingRemoval {
  project: Project
  /** The host doesn't list it any more. */
  isConfirmed: boolean
}

const removals = new Map<string, PendingRemoval>()

export function beginProjectRemoval(project: Project): PendingRemoval {
  const removal = { project, isConfirmed: false }
  removals.set(project.id, removal)
  return removal
}

/** The host didn't remove it after all. False when that is no longer ours to say. */
export function cancelProjectRemoval(removal: PendingRemoval): boolean {
  const { id } = removal.project
  return !removal.isConfirmed && removals.get(id) === removal && removals.delete(id)
}

/** The host no longer has the project, or it doesn't matter any more. */
export function settlePendingProject(projectId: string): void {
  const removal = removals.get(projectId)
  if (removal) removal.isConfirmed = true
  removals.delete(projectId)
}

/** Answers the projects of a host whose removal is over, given all that it still lists. */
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

/** The rows without removed projects, whose latest state is kept in case the removal fails. */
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
