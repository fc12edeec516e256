import { isHomeProjectId } from '../../contracts/records/projects/project.ts'
import { getManagedAuthority } from '../../runtime/managed/authority.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getThread } from '../../state/selectors/records.ts'
import { removalPendingProjects, settlePendingProject } from '../catalog/removalPendingProjects.ts'
import { forgetProjectLocally, forgetVisualThread } from './forgetRows.ts'
import { isLocalRow } from './localRows.ts'
import { replaceProjectList } from './replaceProjectList.ts'

/** Removes threads that this window's own back end no longer has. */
export function removeLocalThreadRows(threadIds: readonly string[]): void {
  const visualHostId = getManagedAuthority()?.ref.hostDesktopId
  for (const id of threadIds) {
    const thread = getThread(id)
    if (!thread || isLocalRow(thread))
      forgetVisualThread({ viewThreadId: id, hostThreadId: id, visualHostId })
  }
}

export function removeLocalProjectRows(projectIds: readonly string[]): void {
  const ids = new Set(projectIds.filter((id) => !isHomeProjectId(id)))
  if (ids.size === 0) return
  for (const project of removalPendingProjects()) {
    if (ids.has(project.id) && isLocalRow(project)) forgetProjectLocally(project.id)
  }
  ids.forEach(settlePendingProject)
  const { projects } = useAppStore.getState()
  const kept = projects.filter((project) => !ids.has(project.id) || !isLocalRow(project))
  if (kept.length === projects.length) return
  replaceProjectList(kept)
  // Forgetting a project deletes its threads and closes their panes. So do that only after
  // `replaceProjectList`, which moves the threads of a duplicate project to the remaining one.
  for (const project of projects)
    if (!kept.includes(project)) forgetProjectLocally(project.id, { removedElsewhere: project })
}
