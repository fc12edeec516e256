import { mapLeaves, removePaneFromLayout } from './paneLayout.ts'
import type { ThreadView, WorkspaceView } from './workspaceView.ts'

/** Puts a pane into another one's place, in the list and in the tree. */
export function replaceViewPane(view: ThreadView, oldPaneId: string, newPaneId: string): ThreadView {
  const panes = view.panes.map((paneId) => (paneId === oldPaneId ? newPaneId : paneId))
  if (!view.paneLayout) return { ...view, panes }
  const paneLayout = mapLeaves(view.paneLayout, (leaf) =>
    leaf.paneId === oldPaneId ? { ...leaf, paneId: newPaneId } : leaf,
  )
  return { ...view, panes, paneLayout }
}

/** The same view when it doesn't show the pane. */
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

/** Removes panes from whatever view is shown; other views and views without them stay the same object. */
export function removePanes(view: WorkspaceView, paneIds: Iterable<string>): WorkspaceView {
  if (view.kind !== 'thread') return view
  let next = view
  for (const paneId of paneIds) next = removeViewPane(next, paneId)
  return next
}

/** The panes per row once the panes at these places are gone; none for a view without rows. */
export function removeFromRowLayout(view: ThreadView, indexes: ReadonlySet<number>): number[] | undefined {
  if (!view.rowLayout) return undefined
  let next = 0
  const rows = view.rowLayout.map((count) => {
    const start = next
    next += count
    return count - [...indexes].filter((index) => index >= start && index < start + count).length
  })
  const kept = rows.filter((count) => count > 0)
  return kept.length > 0 ? kept : undefined
}
