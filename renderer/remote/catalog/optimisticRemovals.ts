import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { pickPatchedFields } from '../../state/app/pendingEdits.ts'
import { useAppStore } from '../../state/app/store.ts'
import { homeView, type WorkspaceView } from '../../state/view/workspaceView.ts'
import { runKeyedAction } from '../keyedActions.ts'
import { commitOptimisticCatalogEdit } from './optimisticEdits.ts'
import { beginProjectRemoval, cancelProjectRemoval } from './removalPendingProjects.ts'

type Write = () => Promise<unknown>

/**
 * Archives threads immediately. `write` sends one command for all of them. If it fails, the threads are
 * restored.
 */
export function archiveThreadsOptimistically(threadIds: readonly string[], write: Write): Promise<void> {
  const key = `thread:remove-group:${[...threadIds].sort().join(':')}`
  return runKeyedAction(key, async () => {
    const wanted = new Set(threadIds)
    const before = useAppStore.getState()
    const threads = before.threads.filter(({ id }) => wanted.has(id))
    for (const { id } of threads) before.archiveThread(id)
    const { threads: after, view } = useAppStore.getState()
    const writeOnce = once(write)
    await Promise.all(
      threads.map((thread) => {
        const archived = after.find(({ id }) => id === thread.id) ?? thread
        const patch = { archived: archived.archived, archivedAt: archived.archivedAt } as Partial<Thread>
        return commitOptimisticCatalogEdit({
          kind: 'thread',
          row: thread,
          patch,
          serverGeneratedFields: ['archivedAt'],
          apply: () => undefined, // Already applied above.
          write: writeOnce,
          restore(row) {
            useAppStore.setState((state) => ({
              threads: state.threads.map((held) =>
                held.id === thread.id ? pickPatchedFields(held, row, patch) : held,
              ),
            }))
            restoreView(view, before.view)
          },
        })
      }),
    )
  })
}

/**
 * Hides a project and its threads immediately. If the host refuses to remove it, they are restored at the
 * same position.
 */
export async function removeProjectOptimistically(project: Project, write: Write): Promise<void> {
  const removal = beginProjectRemoval(project)
  const { projects, threads, view: viewBefore } = useAppStore.getState()
  const index = projects.findIndex(({ id }) => id === project.id)
  const threadIds = threads.flatMap(({ id, projectId }) => (projectId === project.id ? id : []))
  const writeOnce = once(write)
  const archive = archiveThreadsOptimistically(threadIds, writeOnce)
  useAppStore.setState((state) => ({
    projects: state.projects.filter(({ id }) => id !== project.id),
    view: isViewOfProject(state.view, project.id) ? homeView : state.view,
  }))
  const { view: viewAfter } = useAppStore.getState()
  try {
    await Promise.all([archive, writeOnce()])
  } catch (error) {
    // Restore the project even if it is unknown whether the host has removed it. The host's list shows that
    // when it is read again.
    if (cancelProjectRemoval(removal)) {
      useAppStore.setState((state) => ({
        projects: state.projects.some(({ id }) => id === project.id)
          ? state.projects
          : state.projects.toSpliced(Math.max(0, index), 0, removal.project),
      }))
      restoreView(viewAfter, viewBefore)
    }
    throw error
  }
  useAppStore.getState().deleteProject(project.id, { alreadyHidden: true })
}

/**
 * Returns to the view from before threads were archived or a project was removed, unless the user has
 * navigated elsewhere.
 */
function restoreView(left: WorkspaceView, before: WorkspaceView): void {
  useAppStore.setState(({ view }) => (view === left ? { view: before } : {}))
}

function isViewOfProject(view: WorkspaceView, projectId: string): boolean {
  return (view.kind === 'draft' || view.kind === 'experiment') && view.projectId === projectId
}

function once(write: Write): Write {
  let run: Promise<unknown> | undefined
  return () => (run ??= write())
}
