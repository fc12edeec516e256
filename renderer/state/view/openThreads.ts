import type { AppState } from '../app/types.ts'
import { createDraftPaneId } from '../drafts/draftPaneId.ts'
import { listGroupMembers, rebuildGroupView, saveActiveGroupLayout } from './groupView.ts'
import { buildPaneLayoutFromRows } from './rowLayout.ts'
import { markShownThreadsSeen, withShownThreads } from './shownThreads.ts'
import { addPaneColumn, appendPane, replaceViewPane, shownPanes } from './viewPanes.ts'
import type { WorkspaceView } from './workspaceView.ts'

/* How the view changes when the user opens a thread or a group, or adds a draft beside the open panes. */

export function openThread(state: AppState, threadId: string): Partial<AppState> {
  const patch = { ...viewOfThread(state, threadId), focusedPaneId: threadId }
  return withShownThreads(state, patch, [threadId])
}

/** Whether the thread belongs to the group on screen, so that opening it adds it there. */
export function isOfShownGroup({ view, threads }: AppState, threadId: string): boolean {
  if (view.kind !== 'thread' || !view.activeGroupId) return false
  return threads.find(({ id }) => id === threadId)?.groupId === view.activeGroupId
}

function viewOfThread(state: AppState, threadId: string): Partial<AppState> {
  const { view, threads, groupLayouts } = state
  const [firstPane] = shownPanes(view)
  if (view.kind === 'thread' && view.activeGroupId) {
    if (!isOfShownGroup(state, threadId)) return openThreadAlone(state, threadId)
    return view.panes.includes(threadId) ? {} : { view: addPaneColumn(view, threadId) }
  }
  const groupId = threads.find(({ id }) => id === threadId)?.groupId
  const members = groupId ? listGroupMembers(threads, groupId) : []
  // Open the thread's group, unless the thread is done or archived. Such a thread is no longer a member, so
  // the group would open without it.
  if (groupId && members.length > 1 && members.some(({ id }) => id === threadId)) {
    return { view: rebuildGroupView(groupId, members, groupLayouts[groupId]) ?? view }
  }
  if (view.kind !== 'thread' || firstPane === undefined) return { view: showAlone(threadId) }
  return view.panes.includes(threadId) ? {} : { view: replaceViewPane(view, firstPane, threadId) }
}

export function openThreadStandalone(state: AppState, threadId: string): Partial<AppState> {
  return withShownThreads(state, openThreadAlone(state, threadId), [threadId])
}

function openThreadAlone(state: AppState, threadId: string): Partial<AppState> {
  return { groupLayouts: saveActiveGroupLayout(state), view: showAlone(threadId) }
}

export function showAlone(paneId: string): WorkspaceView {
  return { kind: 'thread', panes: [paneId] }
}

export function openThreadSideBySide(state: AppState, threadId: string): Partial<AppState> {
  const { view } = state
  if (view.kind !== 'thread') return withShownThreads(state, { view: showAlone(threadId) }, [threadId])
  if (view.panes.includes(threadId)) {
    const threads = markShownThreadsSeen(state.threads, [threadId])
    return threads ? { threads } : {}
  }
  return withShownThreads(state, { view: appendPane(view, threadId) }, [threadId])
}

export function openDraftSideBySide(state: AppState, projectId: string): Partial<AppState> {
  const { view } = state
  const visit = { draftVisit: state.draftVisit + 1, lastDraftProjectId: projectId }
  if (view.kind !== 'thread' || view.panes.length === 0 || view.activeGroupId) {
    return { ...visit, groupLayouts: saveActiveGroupLayout(state), view: { kind: 'draft', projectId } }
  }
  const focusedPaneId = createDraftPaneId(projectId)
  return { ...visit, view: appendPane(view, focusedPaneId), focusedPaneId }
}

/** Opens the group in its last layout. */
export function openGroupView(state: AppState, groupId: string): Partial<AppState> {
  const groupLayouts = saveActiveGroupLayout(state)
  const members = listGroupMembers(state.threads, groupId)
  const view = rebuildGroupView(groupId, members, groupLayouts[groupId])
  return view ? withShownThreads(state, { groupLayouts, view }, view.panes) : {}
}

/** Opens the group in one row, or in two if it has more than three threads. */
export function openGroupGrid(state: AppState, groupId: string): Partial<AppState> {
  const panes = listGroupMembers(state.threads, groupId).map(({ id }) => id)
  const upper = Math.ceil(panes.length / 2)
  const paneLayout = buildPaneLayoutFromRows(
    panes,
    panes.length > 3 ? [upper, panes.length - upper] : undefined,
  )
  if (!paneLayout) return {}
  const view: WorkspaceView = { kind: 'thread', panes, paneLayout, activeGroupId: groupId }
  return withShownThreads(state, { groupLayouts: saveActiveGroupLayout(state), view }, panes)
}
