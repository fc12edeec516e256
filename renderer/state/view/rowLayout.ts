import type { PaneLayout } from './paneLayout.ts'
import type { ThreadView } from './workspaceView.ts'

/*
 * A view that was never split has no tree of splits (`paneLayout`), only a list of panes and perhaps the
 * number of panes per row.
 */

/** Returns the tree that a view shows. Null without panes. */
export function resolvePaneLayout(view: ThreadView): PaneLayout | null {
  return view.paneLayout ?? buildPaneLayoutFromRows(view.panes, view.rowLayout)
}

/** Arranges panes side by side, or in rows of the given lengths from top to bottom. */
export function buildPaneLayoutFromRows(
  paneIds: readonly string[],
  rowCounts?: readonly number[],
): PaneLayout | null {
  let start = 0
  const rows = fillRows(paneIds.length, rowCounts).flatMap((count) => {
    const leaves = paneIds
      .slice(start, (start += count))
      .map((paneId): PaneLayout => ({ kind: 'leaf', paneId }))
    return joined('vertical', leaves) ?? []
  })
  return joined('horizontal', rows)
}

/**
 * Returns the panes per row after inserting a pane at this index. Undefined for a view without rows. At the
 * border of two rows, `rowHint` selects one of them. By default the pane joins the upper row.
 */
export function insertIntoRowLayout(
  rowCounts: readonly number[] | undefined,
  paneCount: number,
  index: number,
  rowHint?: number,
): number[] | undefined {
  if (!rowCounts) return undefined
  const rows = fillRows(paneCount, rowCounts)
  let start = 0
  const open = rows.flatMap((count, row) => {
    const first = start
    start += count
    return index >= first && index <= start ? row : []
  })
  const chosen = open.includes(rowHint ?? -1) ? rowHint : open[0]
  return rows.map((count, row) => (row === chosen ? count + 1 : count))
}

/** Returns the panes per row after removing the panes at these indexes. Undefined for a view without rows. */
export function removeFromRowLayout(view: ThreadView, indexes: ReadonlySet<number>): number[] | undefined {
  if (!view.rowLayout) return undefined
  let next = 0
  const rows = fillRows(view.panes.length, view.rowLayout).map((count) => {
    const start = next
    next += count
    return count - [...indexes].filter((index) => index >= start && index < next).length
  })
  const kept = rows.filter((count) => count > 0)
  return kept.length > 0 ? kept : undefined
}

/** Makes the row counts add up: panes without a row join the last one, and empty rows are removed. */
function fillRows(paneCount: number, rowCounts: readonly number[] = []): number[] {
  const rows: number[] = []
  let left = paneCount
  for (const count of rowCounts) {
    const taken = Math.min(Math.max(count, 0), left)
    if (taken > 0) rows.push(taken)
    left -= taken
  }
  if (left > 0) rows.push((rows.pop() ?? 0) + left)
  return rows
}

function joined(axis: 'vertical' | 'horizontal', children: PaneLayout[]): PaneLayout | null {
  return children.length > 1 ? { kind: 'split', axis, children } : (children[0] ?? null)
}
