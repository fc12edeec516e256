/*
 * Works out how the window changes when panes are shown, replaced, moved, split or swapped, and
 * returns the patch without writing it. Functions that bring in a thread go through `showInView`,
 * which deals with an empty window and with a thread already on screen, while those that move
 * existing panes check the view themselves. A view lists its panes in order and may also hold a
 * row layout or a tree in `paneLayout`. Functions that take an index keep whichever form the view
 * has, and those that take an edge or a target work on the tree from `resolvePaneLayout`.
 */
import type { AppState } from '../app/types.ts'
import { getDraftPaneProjectId } from '../drafts/draftPaneId.ts'
import { type Placement, reorderIds } from '../projects/reorderIds.ts'
import { showAlone } from './openThreads.ts'
import {
  findPaneSlotId,
  type PaneEdge,
  type PaneLayout,
  type PaneLayoutTarget,
  type PaneTarget,
  removePaneFromLayout,
  swapLayoutPanes,
} from './paneLayout.ts'
import {
  adjustTargetAfterRemoval,
  insertPaneAtTarget,
  placeBefore,
  rightmostColumn,
  splitPaneAtEdge,
} from './placePane.ts'
import { insertIntoRowLayout, removeFromRowLayout, resolvePaneLayout } from './rowLayout.ts'
import { withShownThreads } from './shownThreads.ts'
import { removeViewPane, replaceViewPane, shownPanes, withPaneLayout } from './viewPanes.ts'
import type { ThreadView } from './workspaceView.ts'

/*
 * How drag and drop, and the equivalent commands, change the panes on screen. Each function returns an empty
 * patch if there is nothing to do.
 */

type Patch = Partial<AppState>

/**
 * Shows a thread by applying `change` to the view. Does nothing if a pane already shows the thread. If there
 * are no panes, the thread is shown alone.
 */
function showInView(
  state: AppState,
  threadId: string,
  change: (view: ThreadView, layout: PaneLayout) => ThreadView | null,
): Patch {
  const { view } = state
  const layout = view.kind === 'thread' ? resolvePaneLayout(view) : null
  if (view.kind !== 'thread' || !layout) {
    return withShownThreads(state, { view: showAlone(threadId) }, [threadId])
  }
  // A null from `change` means that its target is gone, and ends in an empty patch just like a
  // thread that is already shown.
  const next = view.panes.includes(threadId) ? null : change(view, layout)
  return next ? withShownThreads(state, { view: next }, [threadId]) : {}
}

/**
 * With fewer than two panes there is nothing to replace, so an empty window stays empty here.
 */
export function replaceSecondPane(state: AppState, threadId: string): Patch {
  const second = shownPanes(state.view)[1]
  return second === undefined ? {} : replacePaneById(state, threadId, second)
}

/**
 * An index without a pane changes nothing. In an empty window, though, the thread is shown alone
 * whatever the index.
 */
export function replacePaneAtIndex(state: AppState, threadId: string, index: number): Patch {
  return showInView(state, threadId, (view) => {
    const paneId = view.panes[index]
    return paneId === undefined ? null : replaceViewPane(view, paneId, threadId)
  })
}

export function replacePaneById(state: AppState, threadId: string, targetPaneId: string): Patch {
  return showInView(state, threadId, (view) =>
    view.panes.includes(targetPaneId) ? replaceViewPane(view, targetPaneId, threadId) : null,
  )
}

/** Gives a pane the new id of its content, for instance after its thread was continued with another agent. */
export function replacePaneId(state: AppState, oldPaneId: string, newPaneId: string): Patch {
  const { view } = state
  if (view.kind !== 'thread' || !view.panes.includes(oldPaneId) || oldPaneId === newPaneId) return {}
  // If the new id already has a pane, the old pane is removed instead, so that no id appears
  // twice.
  const next = view.panes.includes(newPaneId)
    ? removeViewPane(view, oldPaneId)
    : replaceViewPane(view, oldPaneId, newPaneId)
  // Stays as it was unless the new pane is a draft with a project of its own.
  const lastDraftProjectId = getDraftPaneProjectId(newPaneId) ?? state.lastDraftProjectId
  // If the replaced pane had the focus, focus the new one. A phone shows only the focused pane, and would
  // otherwise switch to another one.
  const focusedPaneId = state.focusedPaneId === oldPaneId ? newPaneId : state.focusedPaneId
  return withShownThreads(state, { view: next, lastDraftProjectId, focusedPaneId }, [newPaneId])
}

export function insertPaneAtIndex(state: AppState, threadId: string, index: number, rowHint?: number): Patch {
  return showInView(state, threadId, (view, layout) => {
    // Clamps the index: with 3 panes, 9 becomes 3, where no pane follows, and the thread is added
    // at the end.
    const place = Math.min(Math.max(index, 0), view.panes.length)
    if (view.paneLayout) return insertIntoTree(view, layout, threadId, view.panes[place])
    const rowLayout = insertIntoRowLayout(view.rowLayout, view.panes.length, place, rowHint)
    return { ...view, panes: view.panes.toSpliced(place, 0, threadId), ...(rowLayout && { rowLayout }) }
  })
}

export function movePaneToIndex(state: AppState, paneId: string, index: number, rowHint?: number): Patch {
  const { view } = state
  const from = shownPanes(view).indexOf(paneId)
  if (view.kind !== 'thread' || from === -1) return {}
  const others = view.panes.toSpliced(from, 1)
  // `index` counts places before the move. Moving a to index 2 in a, b, c gives 1 once a is taken
  // out, so the result is b, a, c, with a just before the pane that was at 2.
  const to = Math.min(Math.max(from < index ? index - 1 : index, 0), others.length)
  if (view.paneLayout) {
    const rest = to === from ? null : removePaneFromLayout(view.paneLayout, paneId)
    if (!rest) return {}
    // Read from the old tree, because `rest` no longer contains the pane. Passing it on lets the
    // pane keep its slot.
    const slotId = findPaneSlotId(view.paneLayout, paneId)
    return { view: insertIntoTree(view, rest, paneId, others[to], slotId) }
  }
  // The old place must leave the rows first, since `to` and `others.length` refer to the list
  // without the pane. An unchanged index is not skipped here as it is in a tree, because `rowHint`
  // may still name another row.
  const rowsWithout = removeFromRowLayout(view, new Set([from]))
  const rowLayout = insertIntoRowLayout(rowsWithout, others.length, to, rowHint)
  return { view: { ...view, panes: others.toSpliced(to, 0, paneId), ...(rowLayout && { rowLayout }) } }
}

/**
 * Puts the pane before `nextPaneId`, or in the rightmost column if no pane follows.
 */
function insertIntoTree(
  view: ThreadView,
  layout: PaneLayout,
  paneId: string,
  nextPaneId: string | undefined,
  slotId?: string,
): ThreadView {
  const target = nextPaneId === undefined ? rightmostColumn(layout) : placeBefore(layout, nextPaneId)
  return withPaneLayout(view, insertPaneAtTarget(layout, target, paneId, slotId))
}

export function splitPaneById(
  state: AppState,
  threadId: string,
  targetPaneId: string,
  edge: PaneEdge,
): Patch {
  return showInView(state, threadId, (view, layout) =>
    view.panes.includes(targetPaneId)
      ? withPaneLayout(view, splitPaneAtEdge(layout, targetPaneId, threadId, edge))
      : null,
  )
}

export function insertPaneAtLayoutTarget(state: AppState, threadId: string, target: PaneLayoutTarget): Patch {
  return showInView(state, threadId, (view, layout) =>
    withPaneLayout(view, insertPaneAtTarget(layout, target, threadId)),
  )
}

export function movePaneToLayoutTarget(
  state: AppState,
  paneId: string,
  target: PaneLayoutTarget | PaneTarget,
): Patch {
  const { view } = state
  const layout = view.kind === 'thread' && view.panes.includes(paneId) ? resolvePaneLayout(view) : null
  // Null if the pane is not on screen or no layout remains without it, and then nothing moves.
  const rest = layout && removePaneFromLayout(layout, paneId)
  if (view.kind !== 'thread' || !rest) return {}
  const slotId = findPaneSlotId(layout, paneId) ?? paneId
  // Only a target that names a pane and one of its edges has `paneId`. The other kind is a place
  // in the layout.
  if (!('paneId' in target)) {
    // The target was chosen while the pane was still in the layout, so it is adjusted to the
    // layout without the pane before inserting.
    const place = adjustTargetAfterRemoval(layout, paneId, target)
    return { view: withPaneLayout(view, insertPaneAtTarget(rest, place, paneId, slotId)) }
  }
  // A pane cannot be split by itself, and the target pane may have been closed meanwhile.
  if (target.paneId === paneId || !view.panes.includes(target.paneId)) return {}
  return { view: withPaneLayout(view, splitPaneAtEdge(rest, target.paneId, paneId, target.edge, slotId)) }
}

export function swapPanes(state: AppState, paneId: string, otherPaneId: string): Patch {
  const { view } = state
  if (view.kind !== 'thread' || paneId === otherPaneId) return {}
  const layout = resolvePaneLayout(view)
  // Both panes must be on screen, as a swap never brings in a new one.
  if (!layout || !view.panes.includes(paneId) || !view.panes.includes(otherPaneId)) return {}
  return { view: withPaneLayout(view, swapLayoutPanes(layout, paneId, otherPaneId)) }
}

/**
 * Changes only the order of the panes. If the window was split into rows and columns, these stay as they are.
 */
export function reorderPanes(
  state: AppState,
  paneId: string,
  otherPaneId: string,
  placement: Placement,
): Patch {
  const { view } = state
  if (view.kind !== 'thread') return {}
  const panes = reorderIds(view.panes, paneId, otherPaneId, placement)
  // Relies on `reorderIds` returning the same array when the order does not change. An equal copy
  // would cause a needless patch.
  return panes === view.panes ? {} : { view: { ...view, panes } }
}
