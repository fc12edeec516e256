/*
 * Computes the state patch for closing one pane, which is empty if the view doesn't show it. The
 * pane first comes out of the view. Then the number of panes left decides who leaves the group,
 * and those threads lose their group fields.
 */
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { AppState } from '../app/types.ts'
import { getDraftPaneProjectId } from '../drafts/draftPaneId.ts'
import { removeViewPane } from './viewPanes.ts'

/**
 * Closes a pane. In a group's view, this also removes its thread from the group. A group with one thread left
 * is dissolved.
 */
export function closePane(state: AppState, paneId: string): Partial<AppState> {
  const { view } = state
  if (view.kind !== 'thread' || !view.panes.includes(paneId)) return {}
  const patch: Partial<AppState> = {}
  const draftProjectId = getDraftPaneProjectId(paneId)
  if (draftProjectId && draftProjectId === state.lastDraftProjectId && !state.draftContents[draftProjectId]) {
    patch.lastDraftProjectId = null
  }
  const rest = removeViewPane(view, paneId)
  const { activeGroupId } = view
  if (!activeGroupId) return { ...patch, view: rest }
  const isGroupLeft = rest.panes.length > 1
  // With panes a and b, closing a leaves only b, so both leave the group and the view is rebuilt
  // without `activeGroupId`. With three panes, only the closed one leaves.
  const leavingIds = isGroupLeft ? [paneId] : [paneId, ...rest.panes]
  return {
    ...patch,
    threads: leaveGroup(state.threads, activeGroupId, leavingIds),
    view: isGroupLeft ? rest : { kind: 'thread', panes: rest.panes },
  }
}

function leaveGroup(threads: Thread[], groupId: string, threadIds: readonly string[]): Thread[] {
  const isLeaving = (thread: Thread) => thread.groupId === groupId && threadIds.includes(thread.id)
  // Keeps the array's identity when no thread leaves.
  if (!threads.some(isLeaving)) return threads
  return threads.map((thread) => {
    if (!isLeaving(thread)) return thread
    const { groupId: _group, groupName: _name, ...rest } = thread
    return rest
  })
}
