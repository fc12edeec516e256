/*
 * Keeps its own copy of the rows, so that removed ones can stay mounted while they collapse. A
 * changed `rows` prop is merged into that copy during rendering, and a timer later drops the rows
 * that left.
 */
import { useEffect, useState } from 'react'
import type { SidebarListEntry } from '../model/listEntries.ts'
import { SidebarListRow } from '../rows/SidebarListRow.tsx'

/** Removed rows stay mounted this long. Must be longer than the transition in `sidebar.css`. */
const EXIT_MS = 200

type Item = { row: SidebarListEntry; isNew?: boolean; isLeaving?: boolean }

/** New rows expand, and removed rows stay in place until they have collapsed. */
export function AnimatedSidebarRows({ rows, listId }: { rows: readonly SidebarListEntry[]; listId: string }) {
  const [shown, setShown] = useState({ rows, items: rows.map((row): Item => ({ row })) })
  // React renders again with the new state before it paints, so the outdated list is never seen.
  if (shown.rows !== rows) setShown({ rows, items: followRows(shown.items, rows) })
  // A string, so that the effect only restarts when the leaving rows change. If another row leaves
  // meanwhile, the wait begins anew for all of them.
  const leavingKeys = shown.items.flatMap(({ row, isLeaving }) => (isLeaving ? row.key : [])).join()
  useEffect(() => {
    if (!leavingKeys) return
    const dropLeaving = () =>
      setShown((held) => ({ ...held, items: held.items.filter(({ isLeaving }) => !isLeaving) }))
    const timer = setTimeout(dropLeaving, EXIT_MS)
    return () => clearTimeout(timer)
  }, [leavingKeys])
  return shown.items.map(({ row, isNew, isLeaving }) => (
    <div key={row.key} inert={isLeaving} data-enters={isNew} className="sidebar-collapse">
      <div>
        <SidebarListRow entry={row} listId={listId} />
      </div>
    </div>
  ))
}

function followRows(before: readonly Item[], rows: readonly SidebarListEntry[]): Item[] {
  const known = new Map(before.map((item) => [item.row.key, item]))
  const items = rows.map((row): Item => ({
    row,
    isNew: known.has(row.key) ? known.get(row.key)?.isNew : true,
  }))
  const keys = new Set(rows.map(({ key }) => key))
  // Puts removed rows back at their old index: going from a, b, c to a, c inserts b at 1.
  // Ascending order matters, because each index counts on the earlier rows being back.
  before.forEach(({ row }, index) => keys.has(row.key) || items.splice(index, 0, { row, isLeaving: true }))
  return items
}
