/*
 * Computes the state that remains once a project is deleted or hidden, as partial states for the
 * caller to apply in one update. Deleting includes hiding: it drops the project's records and then
 * adds the same view changes that disabling uses. Everything is derived from the state passed in,
 * so the thread ids are still known while their threads are being removed.
 */
import { dropKey, dropKeys } from '../app/recordKeys.ts'
import type { AppState } from '../app/types.ts'
import { draftIdsOfProject } from '../drafts/draftIdsOfProject.ts'
import { getDraftPaneProjectId } from '../drafts/draftPaneId.ts'
import { removePanes } from '../view/viewPanes.ts'
import { homeView, type WorkspaceView } from '../view/workspaceView.ts'

/** Removes a project with its threads, drafts, launches and panes. */
export function removeProject(state: AppState, projectId: string): Partial<AppState> {
  const threads = state.threads.filter((thread) => thread.projectId !== projectId)
  const threadIds = projectThreadIds(state, projectId)
  // Records keyed by thread lose the ids collected above, while unsent drafts of new threads are
  // found by the project. If the project has no threads, the thread array keeps its identity.
  return {
    projects: state.projects.filter(({ id }) => id !== projectId),
    threads: threadIds.length > 0 ? threads : state.threads,
    pendingThreadLaunches: dropKeys(state.pendingThreadLaunches, threadIds),
    pendingLaunchSegments: dropKeys(state.pendingLaunchSegments, threadIds),
    pendingLaunchUserMessageItemIds: dropKeys(state.pendingLaunchUserMessageItemIds, threadIds),
    provisioningWorktreeThreadIds: dropKeys(state.provisioningWorktreeThreadIds, threadIds),
    threadDraftContents: dropKeys(state.threadDraftContents, threadIds),
    chatPromptAnchorIds: dropKeys(state.chatPromptAnchorIds, threadIds),
    draftContents: dropKeys(state.draftContents, draftIdsOfProject(projectId)),
    pendingByThreadId: dropKeys(state.pendingByThreadId, threadIds),
    interruptedTurnStatementsByThreadId: dropKeys(state.interruptedTurnStatementsByThreadId, threadIds),
    pendingEditsByProjectId: dropKey(state.pendingEditsByProjectId, projectId),
    ...hideProject(state, projectId),
  }
}

/** Removes a project and its threads from the view. Their data stays. */
export function hideProject(
  state: AppState,
  projectId: string,
): Pick<AppState, 'view' | 'lastDraftProjectId'> {
  return {
    view: viewWithoutProject(state, projectId),
    lastDraftProjectId: state.lastDraftProjectId === projectId ? null : state.lastDraftProjectId,
  }
}

export function projectThreadIds({ threads }: Pick<AppState, 'threads'>, projectId: string): string[] {
  // Filters and maps in one pass: a returned id is added as one element, and an empty array adds
  // nothing.
  return threads.flatMap((thread) => (thread.projectId === projectId ? thread.id : []))
}

function viewWithoutProject(state: AppState, projectId: string): WorkspaceView {
  const { view } = state
  // These views belong to a single project, so there is nothing left to show and home takes their
  // place.
  if (view.kind === 'draft' || view.kind === 'experiment') {
    return view.projectId === projectId ? homeView : view
  }
  if (view.kind !== 'thread') return view
  const threadIds = new Set(projectThreadIds(state, projectId))
  // A thread's pane has the thread's id, but a draft's pane carries its project in its own id.
  // With `mine` and `draft:p1#x` belonging to `p1`, the panes `mine`, `draft:p1#x` and `other`
  // shrink to `other`.
  return removePanes(
    view,
    view.panes.filter((paneId) => threadIds.has(paneId) || getDraftPaneProjectId(paneId) === projectId),
  )
}
