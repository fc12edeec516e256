import { listLayoutPaneIds, mapLeaves, type PaneLayout, removePaneFromLayout } from './paneLayout.ts'
import { insertPaneAtTarget, rightmostColumn } from './placePane.ts'
import { insertIntoRowLayout, removeFromRowLayout, resolvePaneLayout } from './rowLayout.ts'
import type { ThreadView, WorkspaceView } from './workspaceView.ts'

/** Returns the panes on screen. Empty unless the view shows threads. */
export function shownPanes(view: WorkspaceView): string[] {
  return view.kind === 'thread' ? view.panes : []
}

/** Returns the view with its panes arranged by this tree of rows and columns. */
export function withPaneLayout(view: ThreadView, paneLayout: PaneLayout): ThreadView {
  const { rowLayout: _rows, ...rest } = view
  return { ...rest, panes: listLayoutPaneIds(paneLayout), paneLayout }
}

/** Adds a pane to the right of all others. */
export function addPaneColumn(view: ThreadView, paneId: string): ThreadView {
  const layout = resolvePaneLayout(view)
  if (!layout) return { ...view, panes: [paneId] }
  return withPaneLayout(view, insertPaneAtTarget(layout, rightmostColumn(layout), paneId))
}

/**
 * Adds a pane after all others. If the view only has a list of panes, without a tree of splits, it stays that
 * way.
 */
export function appendPane(view: ThreadView, paneId: string): ThreadView {
  if (view.paneLayout) return addPaneColumn(view, paneId)
  const { panes } = view
  const rowLayout = insertIntoRowLayout(view.rowLayout, panes.length, panes.length)
  return { ...view, panes: [...panes, paneId], ...(rowLayout && { rowLayout }) }
}

/**
 * Replaces a pane by another one, in the list of panes and in the tree of splits. The new pane's content is
 * mounted anew.
 */
export function replaceViewPane(view: ThreadView, oldPaneId: string, newPaneId: string): ThreadView {
  const panes = view.panes.map((paneId) => (paneId === oldPaneId ? newPaneId : paneId))
  if (!view.paneLayout) return { ...view, panes }
  const paneLayout = mapLeaves(view.paneLayout, (leaf) =>
    leaf.paneId === oldPaneId ? { kind: 'leaf', paneId: newPaneId } : leaf,
  )
  return { ...view, panes, paneLayout }
}

/** Removes a pane from the view. Returns the same view if it doesn't show the pane. */
export function removeViewPane(view: ThreadView, paneId: string): ThreadView {
  const index = view.panes.indexOf(paneId)
  if (index === -1) return view
  const { paneLayout: _layout, rowLayout: _rows, ...rest } = view
  const layout = view.paneLayout && removePaneFromLayout(view.paneLayout, paneId)
  const rows = removeFromRowLayout(view, new Set([index]))
  return {
    ...rest,
    panes: view.panes.filter((id) => id !== paneId),
    ...(layout ? { paneLayout: layout } : {}),
    ...(rows ? { rowLayout: rows } : {}),
  }
}

/** Removes panes from any view. Returns the same view if it shows none of them. */
export function removePanes(view: WorkspaceView, paneIds: Iterable<string>): WorkspaceView {
  if (view.kind !== 'thread') return view
  let next = view
  for (const paneId of paneIds) next = removeViewPane(next, paneId)
  return next
}
