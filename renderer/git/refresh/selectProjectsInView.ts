/*
 * Collects the ids of the projects on screen, from the draft or experiment view itself or from the
 * shown panes.
 */
import type { AppState } from '../../state/app/types.ts'
import { getDraftPaneProjectId } from '../../state/drafts/draftPaneId.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'

export function selectProjectsInView({ view, threads }: Pick<AppState, 'view' | 'threads'>): Set<string> {
  if (view.kind === 'draft' || view.kind === 'experiment')
    return new Set(view.projectId ? [view.projectId] : [])
  // The empty array makes `flatMap` drop a pane that has no project.
  const projectOf = (paneId: string) =>
    getDraftPaneProjectId(paneId) ?? threadsById(threads).get(paneId)?.projectId ?? []
  return new Set(shownPanes(view).flatMap(projectOf))
}
