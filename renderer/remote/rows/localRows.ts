import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Whether a project or thread belongs to this window's own back end instead of a paired host. */
export const isLocalRow = (row: Pick<Project | Thread, 'remoteServerId'>): boolean => !row.remoteServerId

/**
 * Returns the local threads in the order of the store. The result is the same object until the store's list
 * changes.
 */
export const localThreads = derived(
  () => useAppStore.getState().threads,
  (threads) => threads.filter(isLocalRow),
)
/**
 * Returns the local projects, except for the one that holds threads outside any folder (the home project).
 */
export const localProjects = derived(
  () => useAppStore.getState().projects,
  (projects) => projects.filter((project) => isLocalRow(project) && !isHomeProject(project)),
)

function derived<Source, Result>(read: () => Source, derive: (source: Source) => Result): () => Result {
  let known: { source: Source; result: Result } | undefined
  return () => {
    const source = read()
    if (known?.source !== source) known = { source, result: derive(source) }
    return known.result
  }
}
