import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { t } from '../../frame/text/t.ts'
import { useFocusedPaneId } from '../../state/selectors/panes.ts'
import type { PaneEdge, PaneLayout, PaneLayoutTarget } from '../../state/view/paneLayout.ts'
import { readSplitSizes, writeSplitSizes } from '../../state/view/splitSizes.ts'
import { arrowKeyStep, useResizeDrag } from '../chrome/useResizeDrag.ts'
import { type DropTarget, PANE_SOURCE_TYPES } from '../drag/dragData.ts'
import { useIsInsertZoneActive } from '../drag/dragState.ts'
import { PaneDropIndicators } from '../drag/PaneDropIndicators.tsx'
import { abovePanes } from '../drag/underPointer.ts'
import { useAreaDroppable } from '../drag/useDragMember.ts'
import {
  layoutPaneRects,
  leastWidth,
  moveDivider,
  type PaneDividerRecord,
  type PaneRect,
  rectStyle,
  toPixels,
  WHOLE_RECT,
} from './layoutPaneRects.ts'

export interface PlacedPane {
  paneId: string
  /** The React key of the pane's element. */
  domKey: string
  /** Whether the pane is hidden and without effects, until the user returns to it. */
  isResting: boolean
  /** Must stay the same element while a divider moves, so that nothing inside renders again. */
  content: ReactNode
}

interface PaneBoxProps {
  rect: PaneRect | undefined
  isResting: boolean
  children: ReactNode
}

const KEY_STEP = 2
const EDGES: Record<PaneEdge, string> = {
  top: 'inset-x-0 top-0 h-1',
  bottom: 'inset-x-0 bottom-0 h-1',
  left: 'inset-y-0 left-0 w-1',
  right: 'inset-y-0 right-0 w-1',
}

/** Arranges the panes as in the layout tree. Panes that aren't in the tree stay mounted, but hidden. */
export function PaneLayoutView({ layout, panes }: { layout: PaneLayout; panes: readonly PlacedPane[] }) {
  const containerRef = useRef<HTMLDivElement>(null)
  // The pane sizes after the user has moved a divider. They only apply to this layout object. For the next
  // one, the sizes are read from the browser's storage.
  const [resized, setResized] = useState<{ layout: PaneLayout; sizes: Record<string, number[]> }>()
  const ownSizes = resized?.layout === layout ? resized.sizes : {}
  const [width, setWidth] = useState<number>()
  // How much of the panes is visible. This is less than `width` if there is no room for their minimum width,
  // for example because a panel is open beside them.
  const [widthInSight, setWidthInSight] = useState<number>()
  useLayoutEffect(() => {
    const container = containerRef.current!
    const scroller = container.parentElement!
    const measure = () => {
      setWidth(container.offsetWidth)
      setWidthInSight(scroller.clientWidth)
    }
    measure()
    const sizes = new ResizeObserver(measure)
    sizes.observe(container)
    sizes.observe(scroller)
    return () => sizes.disconnect()
  }, [])
  const placed = layoutPaneRects(layout, (key, count) => ownSizes[key] ?? readSplitSizes(key, count), width)
  const focusedId = useFocusedPaneId()
  useEffect(() => {
    const container = containerRef.current!
    const pane = container.querySelector(`[data-pane-id="${CSS.escape(focusedId ?? '')}"]`)?.parentElement
    // Don't scroll to the focused pane during a press, so that the pressed element stays under the pointer.
    if (!pane || container.matches(':active')) return
    const scroller = container.parentElement!
    const { offsetLeft: left, offsetWidth } = pane
    scroller.scrollLeft = Math.min(
      left,
      Math.max(scroller.scrollLeft, left + offsetWidth - scroller.clientWidth),
    )
  }, [focusedId, layout, width, widthInSight])
  const startDrag = useResizeDrag()

  function resize({ storageKey, sizes, index }: PaneDividerRecord, points: number): number[] {
    const moved = moveDivider(sizes, index, points)
    setResized({ layout, sizes: { ...ownSizes, [storageKey]: moved } })
    return moved
  }

  function handlePress(event: PointerEvent, divider: PaneDividerRecord) {
    const isRow = divider.axis === 'vertical'
    const container = containerRef.current?.[isRow ? 'offsetWidth' : 'offsetHeight'] ?? 0
    const space = Math.max(1, toPixels(divider.space, container))
    let { sizes } = divider
    startDrag(event, {
      axis: isRow ? 'x' : 'y',
      onMove: (distance) => (sizes = resize(divider, (distance * 100) / space)),
      onEnd: () => writeSplitSizes(divider.storageKey, sizes),
    })
  }

  function handleKey(event: KeyboardEvent, divider: PaneDividerRecord) {
    const step = arrowKeyStep(event.key, divider.axis === 'vertical' ? 'x' : 'y')
    if (step === 0) return
    event.preventDefault()
    writeSplitSizes(divider.storageKey, resize(divider, step * KEY_STEP))
  }

  // Keep the elements in a stable order. An element that moves in the DOM loses its scroll position, and a
  // frame in it reloads.
  const inStableOrder = panes.toSorted((one, other) => one.domKey.localeCompare(other.domKey))
  return (
    <div className="min-h-0 flex-1 overflow-x-auto overflow-y-hidden">
      <div ref={containerRef} className="relative h-full" style={{ minWidth: leastWidth(layout) }}>
        {(Object.keys(EDGES) as PaneEdge[]).map((side) => (
          <RootInsertZone key={side} side={side} layout={layout} />
        ))}
        {inStableOrder.map(({ paneId, domKey, isResting, content }) => (
          <PaneBox key={domKey} rect={placed.panes.get(paneId)} isResting={isResting}>
            {content}
          </PaneBox>
        ))}
        {placed.dividers.map((divider) => (
          <PaneDivider
            key={divider.zoneId}
            divider={divider}
            onPointerDown={(event) => handlePress(event, divider)}
            onKeyDown={(event) => handleKey(event, divider)}
          />
        ))}
      </div>
    </div>
  )
}

function PaneBox({ rect, isResting, children }: PaneBoxProps) {
  const ref = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => (isResting && ref.current ? keepLaidOut(ref.current) : undefined), [isResting])
  // The user may return to a resting pane soon, so don't hide it with `inert` or `visibility`: both are
  // inherited, and the browser would have to restyle every element in the pane. The clip keeps the hidden
  // pane from catching clicks on the visible one.
  const hiding = isResting ? '[clip-path:inset(50%)] [content-visibility:hidden]' : 'invisible opacity-0'
  return (
    <div
      ref={ref}
      inert={!rect && !isResting}
      data-resting={isResting || undefined}
      className={`absolute isolate overflow-clip ${rect ? '' : hiding}`}
      style={rectStyle(rect ?? WHOLE_RECT)}
    >
      {children}
    </div>
  )
}

/**
 * Keeps the layout of a hidden pane, so that the browser needn't compute it again when the user returns.
 * React hides the pane with `display: none`, which would discard the layout. So remove that whenever React
 * sets it.
 */
function keepLaidOut(box: HTMLElement): (() => void) | undefined {
  const pane = box.firstElementChild
  if (!(pane instanceof HTMLElement) || !CSS.supports('content-visibility', 'hidden')) return undefined
  const show = () => {
    if (pane.style.display) pane.style.removeProperty('display')
  }
  show()
  const changes = new MutationObserver(show)
  changes.observe(pane, { attributeFilter: ['style'] })
  return () => changes.disconnect()
}

function PaneDivider({
  divider: { zoneId, path, axis, index, rect, sizes },
  ...handlers
}: {
  divider: PaneDividerRecord
  onPointerDown: (event: PointerEvent) => void
  onKeyDown: (event: KeyboardEvent) => void
}) {
  const { ref, isActive } = useInsertZone(zoneId, zoneId, { path, axis, index })
  return (
    <div
      ref={ref}
      role="separator"
      tabIndex={0}
      aria-orientation={axis}
      aria-label={
        axis === 'vertical' ? t('Resize panes side by side') : t('Resize panes one above the other')
      }
      aria-valuenow={Math.round(sizes.slice(0, index).reduce((sum, size) => sum + size))}
      data-active={isActive || undefined}
      className="quorvane-pane-divider absolute"
      style={rectStyle(rect)}
      {...handlers}
    />
  )
}

/** A drop zone along an outer edge of all panes. A drop there adds a whole row or column. */
function RootInsertZone({ side, layout }: { side: PaneEdge; layout: PaneLayout }) {
  const axis = side === 'left' || side === 'right' ? 'vertical' : 'horizontal'
  const end = layout.kind === 'split' && layout.axis === axis ? layout.children.length : 1
  const index = side === 'left' || side === 'top' ? 0 : end
  const { ref, isActive } = useInsertZone(`pane-root-insert:${side}`, `root-insert:${side}`, {
    path: [],
    axis,
    index,
  })
  return (
    <div ref={ref} className={`pointer-events-none absolute z-10 ${EDGES[side]}`}>
      <PaneDropIndicators dropIndicator={isActive && `insert-${side}`} />
    </div>
  )
}

function useInsertZone(id: string, zoneId: string, target: PaneLayoutTarget) {
  const ref = useAreaDroppable({
    id,
    accept: PANE_SOURCE_TYPES,
    data: { type: 'pane-insert-zone', zoneId, ...target } satisfies DropTarget,
    collisionDetector: abovePanes,
  })
  return { ref, isActive: useIsInsertZoneActive(zoneId) }
}
