import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { threadsInView } from './projectsInView.ts'

const LATEST_THREADS = 10

/** The worktrees that are watched and read: those on screen, and those that the project was last busy in. */
export function sidebarVisibleWorktreePaths(projectId: string): string[] {
  const { gitReviewContext, filesPanelContext } = usePanelStore.getState()
  const latest = useAppStore
    .getState()
    .threads.filter((thread) => thread.projectId === projectId && thread.worktreePath && !thread.archived)
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .slice(0, LATEST_THREADS)
  const paths = [...latest, ...threadsInView(), gitReviewContext, filesPanelContext].flatMap(
    (place) => (place?.projectId === projectId && place.worktreePath) || [],
  )
  return [...new Set(paths)].sort()
}
