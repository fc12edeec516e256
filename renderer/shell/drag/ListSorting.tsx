import { isSortable } from '@dnd-kit/dom/sortable'
import { DragDropProvider } from '@dnd-kit/react'
import { spokenDrags } from './dragAnnouncements.ts'
import type { DragArea } from './dragArea.ts'
import { DRAG_SENSORS } from './dragSensors.ts'
import { OpenArea } from './OpenArea.tsx'

/** The drags of one list, which only change its order. */
export function ListSorting({
  area,
  onSort,
}: {
  area: DragArea
  onSort: (from: number, to: number) => void
}) {
  return (
    <DragDropProvider
      sensors={DRAG_SENSORS}
      plugins={(defaults) => [...defaults, spokenDrags()]}
      onDragEnd={({ canceled, operation: { source } }) => {
        if (canceled || !isSortable(source) || source.index === source.initialIndex) return
        onSort(source.initialIndex, source.index)
      }}
    >
      <OpenArea area={area} />
    </DragDropProvider>
  )
}
