import { type MouseEvent, type PointerEvent, useRef, useState } from 'react'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'

const RAIL_MARGIN = 8
const DRAG_THRESHOLD = 4

type Drag = { pointerId: number; startY: number; startOffset: number; offset: number; hasMoved: boolean }

/**
 * Lets the user drag the column of tool buttons up and down its pane. The click that ends a drag doesn't
 * press any button.
 */
export function useToolRailDrag(paneHeight: number | undefined, railHeight: number | undefined) {
  const storedOffset = usePanelStore((state) => state.threadToolRailOffset)
  const [liveOffset, setLiveOffset] = useState<number>()
  const drag = useRef<Drag>(null)
  const swallowsClick = useRef(false)
  const lowest = paneHeight && railHeight ? paneHeight - railHeight - RAIL_MARGIN : Infinity
  const clamp = (value: number) => Math.max(RAIL_MARGIN, Math.min(value, lowest))
  const offset = clamp(liveOffset ?? storedOffset)

  function onPointerDown({ button, pointerId, clientY }: PointerEvent) {
    // Reset the flag here, too. Normally, the click after a drag does this, but a drag by touch or a
    // cancelled drag ends without a click.
    swallowsClick.current = false
    if (button === 0)
      drag.current = { pointerId, startY: clientY, startOffset: offset, offset, hasMoved: false }
  }

  function onPointerMove({ pointerId, clientY, buttons, currentTarget }: PointerEvent) {
    const current = drag.current
    if (current?.pointerId !== pointerId || buttons === 0) return
    const distance = clientY - current.startY
    if (!current.hasMoved && Math.abs(distance) < DRAG_THRESHOLD) return
    if (!current.hasMoved) currentTarget.setPointerCapture(pointerId)
    drag.current = { ...current, hasMoved: true, offset: clamp(current.startOffset + distance) }
    setLiveOffset(drag.current.offset)
  }

  function onPointerUp({ pointerId }: PointerEvent) {
    const ended = drag.current
    if (ended?.pointerId !== pointerId) return
    drag.current = null
    setLiveOffset(undefined)
    swallowsClick.current = ended.hasMoved
    if (ended.hasMoved) usePanelStore.getState().setThreadToolRailOffset(ended.offset)
  }

  function onClickCapture(event: MouseEvent) {
    if (swallowsClick.current && event.detail > 0) event.stopPropagation()
    swallowsClick.current = false
  }

  return {
    offset,
    isDragging: liveOffset !== undefined,
    handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel: onPointerUp, onClickCapture },
  }
}
