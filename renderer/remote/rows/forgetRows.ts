import { useAppStore } from '../../state/app/store.ts'
import { removePanes } from '../../state/view/viewPanes.ts'
import { clearCatalogPatch } from '../catalog/patches.ts'
import { settlePendingProject } from '../catalog/removalPendingProjects.ts'
import { useVisualUiViewStateStore } from '../small/useVisualUiViewStateStore.ts'

export interface VisualThread {
  /** The thread's id in this window. */
  viewThreadId: string
  hostThreadId: string
  /** The desktop id of the host, where it is known. */
  visualHostId: string | undefined
}

/** A thread is gone for good, with everything that this window kept about it. */
export function forgetVisualThread({ viewThreadId, hostThreadId, visualHostId }: VisualThread): void {
  useVisualUiViewStateStore.getState().forgetThread(visualHostId, hostThreadId)
  clearCatalogPatch('thread', viewThreadId)
  useAppStore.getState().deleteThread(viewThreadId)
}

/** The project's host no longer has it. */
export function forgetProjectLocally(projectId: string): void {
  const { threads, deleteProject } = useAppStore.getState()
  settlePendingProject(projectId)
  clearCatalogPatch('project', projectId)
  for (const thread of threads) if (thread.projectId === projectId) clearCatalogPatch('thread', thread.id)
  deleteProject(projectId, { alreadyHidden: true })
}

/** Threads that were archived elsewhere leave the screen here, too. */
export function closeThreadPanes(threadIds: Iterable<string>): void {
  useAppStore.setState(({ view }) => ({ view: removePanes(view, threadIds) }))
}
