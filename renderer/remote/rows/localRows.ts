import { isHomeProject, type Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'

/** Of this window's own back end, rather than of a paired host. */
export const isLocalRow = (row: Pick<Project | Thread, 'remoteServerId'>): boolean => !row.remoteServerId

/** In the order of the store. The same list while the store's list is the same. */
export const localThreads = derived(
  () => useAppStore.getState().threads,
  (threads) => threads.filter(isLocalRow),
)
/** Without the home project, which is in no list. */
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
