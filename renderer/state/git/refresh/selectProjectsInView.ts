/*
 * Collects the ids of the projects that a view shows: from the view itself for a draft or an
 * experiment, otherwise from its panes.
 */
import type { AppState } from '../../app/types.ts'
import { getDraftPaneProjectId } from '../../drafts/draftPaneId.ts'
import { threadsById } from '../../selectors/records.ts'
import { shownPanes } from '../../view/viewPanes.ts'

export function selectProjectsInView({ view, threads }: Pick<AppState, 'view' | 'threads'>): Set<string> {
  if (view.kind === 'draft' || view.kind === 'experiment')
    return new Set(view.projectId ? [view.projectId] : [])
  // The empty array makes `flatMap` skip panes without a known project.
  const projectOf = (paneId: string) =>
    getDraftPaneProjectId(paneId) ?? threadsById(threads).get(paneId)?.projectId ?? []
  return new Set(shownPanes(view).flatMap(projectOf))
}
