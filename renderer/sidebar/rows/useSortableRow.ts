import { useCompactLayout } from '../../runtime/values/viewport.ts'
import type { SidebarRowSource } from '../../shell/drag/dragData.ts'
import { underPointer } from '../../shell/drag/underPointer.ts'
import { useAreaSortable } from '../../shell/drag/useDragMember.ts'

type Place = { index: number; group: string; takesDrops: boolean; isDisabled?: boolean }

/**
 * Makes a row draggable, except on a phone. Threads can be dropped on the panes. Projects and worktrees can
 * be dropped on the main area, which then shows their files. A row can only be sorted among rows of its kind
 * in its own list.
 */
export function useSortableRow(
  id: string,
  data: SidebarRowSource,
  { index, group, takesDrops, isDisabled }: Place,
) {
  const isOff = useCompactLayout() || isDisabled
  const sortable = useAreaSortable({
    id,
    index,
    group,
    data,
    type: data.type,
    disabled: isOff,
    collisionDetector: underPointer,
    accept: (source) =>
      takesDrops &&
      source.type === data.type &&
      (source.data.sortGroup ?? group) === group &&
      !source.data.sortDisabled,
  })
  return {
    ref: isOff ? undefined : sortable.ref,
    handleRef: isOff ? undefined : sortable.handleRef,
  }
}
