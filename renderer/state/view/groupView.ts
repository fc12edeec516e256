import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { AppState } from '../app/types.ts'
import {
  listLayoutPaneIds,
  type PaneLayout,
  removePaneFromLayout,
  repairDuplicatePaneSlots,
} from './paneLayout.ts'
import { insertPaneAtTarget, rightmostColumn } from './placePane.ts'
import type { SavedGroupLayout, ThreadView } from './workspaceView.ts'

/** The threads that a group's view shows, in the order of the thread list. */
export function listGroupMembers(threads: readonly Thread[], groupId: string): Thread[] {
  return threads.filter((thread) => thread.groupId === groupId && !thread.done && !thread.archived)
}

/** Saves the layout of the group on screen, for the next time it is opened. */
export function saveActiveGroupLayout({
  view,
  groupLayouts,
}: Pick<AppState, 'view' | 'groupLayouts'>): AppState['groupLayouts'] {
  if (view.kind !== 'thread' || !view.activeGroupId) return groupLayouts
  const { activeGroupId, panes, paneLayout } = view
  return { ...groupLayouts, [activeGroupId]: { panes, ...(paneLayout && { paneLayout }) } }
}

/**
 * Restores the last layout of a group, without threads that have left the group and with those that have
 * joined it.
 */
export function rebuildGroupView(
  groupId: string,
  members: readonly Pick<Thread, 'id'>[],
  saved?: SavedGroupLayout,
): ThreadView | null {
  if (members.length === 0) return null
  const memberIds = members.map(({ id }) => id)
  const kept = (saved?.panes ?? []).filter((paneId) => memberIds.includes(paneId))
  const panes = [...new Set([...kept, ...memberIds])]
  const view: ThreadView = { kind: 'thread', panes, activeGroupId: groupId }
  let layout = saved?.paneLayout && keepPanes(repairDuplicatePaneSlots(saved.paneLayout), memberIds)
  if (!layout) return view
  for (const paneId of panes) {
    if (!listLayoutPaneIds(layout).includes(paneId)) {
      layout = insertPaneAtTarget(layout, rightmostColumn(layout), paneId)
    }
  }
  return { ...view, panes: listLayoutPaneIds(layout), paneLayout: layout }
}

function keepPanes(layout: PaneLayout, paneIds: readonly string[]): PaneLayout | null {
  let kept: PaneLayout | null = layout
  for (const paneId of listLayoutPaneIds(layout)) {
    if (kept && !paneIds.includes(paneId)) kept = removePaneFromLayout(kept, paneId)
  }
  return kept
}
