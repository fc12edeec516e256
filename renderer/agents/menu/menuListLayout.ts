import { isSelectableItem, type MenuHeaderItem, type ModelMenuItem } from './modelMenuItem.ts'

export const HEADER_HEIGHT = 32

export type MenuRow = {
  item: ModelMenuItem
  top: number
  height: number
  /** The header of the row's section. For a section's header, this is the header itself. */
  header?: MenuHeaderItem
  subHeader?: MenuHeaderItem
  /** The position among the selectable rows, or -1 for a header. */
  position: number
}

export type ModelMenuListLayout = { rows: MenuRow[]; selectable: MenuRow[]; totalHeight: number }

export function buildMenuListLayout(items: readonly ModelMenuItem[], rowHeight: number): ModelMenuListLayout {
  const layout: ModelMenuListLayout = { rows: [], selectable: [], totalHeight: 0 }
  let header: MenuHeaderItem | undefined
  let subHeader: MenuHeaderItem | undefined
  for (const item of items) {
    const isSelectable = isSelectableItem(item)
    if (item.type === 'header-sub') subHeader = item
    else if (!isSelectable) [header, subHeader] = [item, undefined]
    const height = isSelectable ? rowHeight : HEADER_HEIGHT
    const position = isSelectable ? layout.selectable.length : -1
    const row = { item, top: layout.totalHeight, height, header, subHeader, position }
    layout.rows.push(row)
    if (isSelectable) layout.selectable.push(row)
    layout.totalHeight += height
  }
  return layout
}

export function rowIndexAt({ rows }: ModelMenuListLayout, offset: number): number {
  let [low, high] = [0, rows.length - 1]
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if ((rows[middle]?.top ?? 0) <= offset) low = middle
    else high = middle - 1
  }
  return low
}

/** Returns the closest scroll offset at which the row is completely visible below the sticky header. */
export function offsetRevealing(row: MenuRow, offset: number, viewportHeight: number): number {
  const covered = row.header || row.subHeader ? HEADER_HEIGHT : 0
  return Math.min(Math.max(offset, row.top + row.height - viewportHeight), row.top - covered)
}
