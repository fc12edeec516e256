/*
 * Looks up, at the moment of the call, what the app and panel stores show on screen, so that git
 * refreshes can put the projects and worktrees in view first.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { threadsById } from '../../state/selectors/records.ts'

/** The projects whose git state somebody is looking at. */
export function projectsInView(): Set<string> {
  const { view } = useAppStore.getState()
  const ids = [
    usePanelStore.getState().gitReviewContext?.projectId,
    ...(view.kind === 'draft' || view.kind === 'experiment' ? [view.projectId] : []),
    ...(view.kind === 'thread' ? view.panes.map(getDraftPaneProjectId) : []),
    ...threadsInView().map(({ projectId }) => projectId),
  ]
  // The review panel may be closed and a pane may hold no draft, so gaps are filtered out here.
  return new Set(ids.filter((id) => typeof id === 'string'))
}

export function threadsInView(): Thread[] {
  const { view, threads } = useAppStore.getState()
  // A pane without a matching thread, such as a draft, adds nothing.
  return view.kind === 'thread' ? view.panes.flatMap((pane) => threadsById(threads).get(pane) ?? []) : []
}
