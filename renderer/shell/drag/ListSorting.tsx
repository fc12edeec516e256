/*
 * Connects a late-loaded drag area to a single sortable list.
 */
import { isSortable } from '@dnd-kit/dom/sortable'
import type { DragArea } from './dragArea.ts'
import { DragProvider } from './DragProvider.tsx'
import { OpenArea } from './OpenArea.tsx'

/** Drag and drop within one list, which only changes its order. */
export function ListSorting({
  area,
  onSort,
}: {
  area: DragArea
  onSort: (from: number, to: number) => void
}) {
  return (
    <DragProvider
      onDragEnd={({ canceled, operation: { source } }) => {
        // Cancelled drags and drops in the old place change nothing. Moving the fourth row to
        // second place calls `onSort(3, 1)`.
        if (canceled || !isSortable(source) || source.index === source.initialIndex) return
        onSort(source.initialIndex, source.index)
      }}
    >
      <OpenArea area={area} />
    </DragProvider>
  )
}
