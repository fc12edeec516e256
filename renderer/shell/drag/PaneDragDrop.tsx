import { AutoScroller, type DragDropManager, Feedback } from '@dnd-kit/dom'
import { isSortable } from '@dnd-kit/dom/sortable'
import { DragOverlay } from '@dnd-kit/react'
import { type ComponentProps, useEffect, useMemo, useRef } from 'react'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useFileEditorStore } from '../../state/files/useFileEditorStore.ts'
import { useThread } from '../../state/selectors/records.ts'
import { onNextFrame } from '../../threads/actions/navigation/onNextFrame.ts'
import { findPanePath, type PaneLayout } from '../../state/view/paneLayout.ts'
import { resolvePaneLayout } from '../../state/view/rowLayout.ts'
import type { DragArea } from './dragArea.ts'
import {
  type DragSource,
  type DropTarget,
  isMainPanelSource,
  isPaneSource,
  isSidebarRow,
  type SidebarRowSource,
} from './dragData.ts'
import { type DragState, NO_DRAG, readDragState, useDragSource, writeDragState } from './dragState.ts'
import { findPanelDock, isOverMainPanel } from './dropAreas.ts'
import { DragProvider, withoutAccessibilityPlugin } from './DragProvider.tsx'
import { dropHandlers } from './dropHandlers.ts'
import { OpenArea } from './OpenArea.tsx'
import { type Point, resolvePaneDrop } from './resolveDrop.ts'
import { redrawSortableLists } from './useSortEpoch.ts'

type ProviderProps = ComponentProps<typeof DragProvider>
type Operation = Parameters<NonNullable<ProviderProps['onDragEnd']>>[0]['operation']

const withoutDropAnimation: ProviderProps['plugins'] = (defaults) => [
  ...withoutAccessibilityPlugin(defaults),
  Feedback.configure({ dropAnimation: null }),
]

const NO_PANES: PaneLayout = { kind: 'leaf', paneId: '__placeholder__' }

/** Follows every drag in an area, shows where a drop would go, and passes the drop to its handler. */
export function PaneDragDrop({ area }: { area: DragArea }) {
  const view = useAppStore((state) => state.view)
  const paneLayout = useMemo(() => (view.kind === 'thread' && resolvePaneLayout(view)) || NO_PANES, [view])
  const passedRow = useRef<SidebarRowSource | null>(null)
  useEffect(() => endDrag, [])

  function handleStart({ source }: Operation, manager: DragDropManager) {
    const data = (source?.data ?? null) as DragSource | null
    passedRow.current = null
    writeDragState({ source: data })
    // Turn off automatic scrolling for panel tabs. A tab that is dragged to a dock passes other lists, and
    // these must not scroll.
    const scroller = manager.registry.plugins.get(AutoScroller)
    if (data?.type === 'panel-tab') scroller?.disable()
    else scroller?.enable()
    document.documentElement.dataset.quorvaneDragActive = 'true'
  }

  function track({ source, target }: Operation, point: Point) {
    const dragged = readDragState().source
    if (!dragged) return
    const over = target?.data as DropTarget | undefined
    if (over && isSidebarRow(over) && target?.id !== source?.id) passedRow.current = over
    writeDragState(indicatorsAt(point, dragged, target, paneLayout))
  }

  async function handleEnd(operation: Operation, isCancelled: boolean, manager: DragDropManager) {
    const state = readDragState()
    endDrag()
    if (isCancelled) return
    const { source } = operation
    const hasLeftItsPlace = isSortable(source) && source.index !== source.initialIndex
    const isByKeys = operation.activatorEvent instanceof KeyboardEvent
    const isSorted = await drop(state, operation)
    if (hasLeftItsPlace && !isSorted) redrawSortableLists()
    if (hasLeftItsPlace && isByKeys) focusAgain(manager, source.id)
  }

  /** Passes a finished drag to its handler. Returns whether a list was sorted. */
  function drop({ source: data, ...at }: DragState, { source, target, position }: Operation) {
    if (!data) return false
    if (data.type === 'panel-tab' && at.panelDockIndicator)
      dropHandlers.onPanelDockDrop(data, at.panelDockIndicator)
    else if (isPaneSource(data) && at.paneIndicator) dropHandlers.onPaneDrop(data, at.paneIndicator)
    else if (isMainPanelSource(data) && at.mainPanelDropActive) dropHandlers.onMainPanelDrop(data)
    else if (isSortable(source)) {
      const { initialIndex, index } = source
      if (isSidebarRow(data)) {
        // The list shows a gap where the row will go. The row moves there even if the user drops it slightly
        // outside the list, but not if they drop it on the main area.
        if (index === initialIndex || isOverMainPanel(position.current)) return false
        return dropHandlers.onSidebarSortEnd(data, { initialIndex, index, passed: passedRow.current })
      }
      if (data.type !== 'editor-tab' || !isSortable(target)) return false
      useFileEditorStore.getState().reorderTabs(initialIndex, index)
      return true
    }
    return false
  }

  return (
    <DragProvider
      plugins={withoutDropAnimation}
      onDragStart={({ operation }, manager) => handleStart(operation, manager)}
      onDragMove={({ operation, to, by }) => {
        // The drag library updates the operation's position only after this event, so calculate the new one.
        const { x, y } = operation.position.current
        track(operation, to ?? { x: x + (by?.x ?? 0), y: y + (by?.y ?? 0) })
      }}
      onDragOver={({ operation }) => track(operation, operation.position.current)}
      onDragEnd={({ operation, canceled }, manager) => void handleEnd(operation, canceled, manager)}
    >
      <OpenArea area={area} />
      <PanePreview />
    </DragProvider>
  )
}

/** Returns the focus to a row, which loses it when it is moved in the DOM or mounted again. */
function focusAgain(manager: DragDropManager, id: string | number): void {
  onNextFrame(() => {
    if (!manager.dragOperation.status.idle) return focusAgain(manager, id)
    const handle = manager.registry.draggables.get(id)?.handle
    if (document.activeElement === document.body && handle instanceof HTMLElement) handle.focus()
  })
}

function endDrag(): void {
  writeDragState(NO_DRAG)
  delete document.documentElement.dataset.quorvaneDragActive
}

function indicatorsAt(
  point: Point,
  source: DragSource,
  target: Operation['target'],
  layout: PaneLayout,
): Partial<DragState> {
  if (source.type === 'panel-tab') return { panelDockIndicator: findPanelDock(point) }
  if (isMainPanelSource(source)) return { mainPanelDropActive: isOverMainPanel(point) }
  if (!isPaneSource(source)) return {}
  // A thread that is already on screen can't be dropped as another pane. Only its pane's handle moves it.
  if (source.type === 'thread' && findPanePath(layout, source.threadId)) return { paneIndicator: null }
  const over = target?.data as DropTarget | undefined
  if (over?.type === 'pane-drop-zone' && target?.element) {
    const box = target.element.getBoundingClientRect()
    return { paneIndicator: resolvePaneDrop(source, over.paneId, layout, box, point) }
  }
  if (over?.type !== 'pane-insert-zone') return { paneIndicator: null }
  const { path, axis, index, zoneId } = over
  return { paneIndicator: { kind: 'insert-split', target: { path, axis, index }, zoneId } }
}

/** The card that follows the pointer, while the dragged pane itself stays in place. */
function PanePreview() {
  const source = useDragSource()
  const title = useThread(source?.type === 'pane' ? source.paneId : null)?.title
  return (
    <DragOverlay disabled={(dragged) => dragged?.type !== 'pane'} dropAnimation={null}>
      {source?.type === 'pane' && (
        <div className="flex h-12 w-max max-w-70 min-w-45 items-center rounded-panel bg-overlay px-3 shadow-overlay">
          <span className="truncate font-medium">{title ?? t('Pane')}</span>
        </div>
      )}
    </DragOverlay>
  )
}
