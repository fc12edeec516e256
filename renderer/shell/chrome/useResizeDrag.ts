import { type PointerEvent as ReactPointerEvent, useCallback, useEffect, useRef } from 'react'
import { beginPanelResize, endPanelResize } from './usePanelResizeStore.ts'

export type ResizeAxis = 'x' | 'y'

export interface ResizeDrag {
  axis: ResizeAxis
  /** Pixels from where the drag began, to the right or down. At most once for each frame. */
  onMove: (distance: number) => void
  /** The last move has been told by then. */
  onEnd: () => void
}

/** Follows the pointer from a press on a divider until it lets go, another drag begins or the owner unmounts. */
export function useResizeDrag(): (press: ReactPointerEvent, drag: ResizeDrag) => void {
  const endDrag = useRef<() => void>(undefined)
  useEffect(() => () => endDrag.current?.(), [])
  return useCallback((press, drag) => {
    if (press.button !== 0) return
    press.preventDefault()
    endDrag.current?.()
    endDrag.current = followPointer(press, drag)
  }, [])
}

/** How far an arrow key moves a divider along its axis: one step to the right or down, one back, or not at all. */
export function arrowKeyStep(key: string, axis: ResizeAxis): -1 | 0 | 1 {
  const [back, forward] = axis === 'x' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown']
  return key === forward ? 1 : key === back ? -1 : 0
}

function followPointer(press: ReactPointerEvent, { axis, onMove, onEnd }: ResizeDrag): () => void {
  const coordinate = axis === 'x' ? 'clientX' : 'clientY'
  const { [coordinate]: start, pointerId } = press
  const listening = new AbortController()
  let distance = 0
  let frame: number | undefined

  // Keeps the cursor wherever the pointer goes, and keeps embedded pages from swallowing its events.
  const captureLayer = document.createElement('div')
  captureLayer.className = 'quorvane-drag-capture'
  captureLayer.style.cursor = axis === 'x' ? 'col-resize' : 'row-resize'
  document.body.append(captureLayer)
  beginPanelResize()

  function flush() {
    if (frame === undefined) return
    cancelAnimationFrame(frame)
    frame = undefined
    onMove(distance)
  }
  function move(event: PointerEvent) {
    if (event.pointerId !== pointerId) return
    distance = event[coordinate] - start
    frame ??= requestAnimationFrame(flush)
  }
  function end() {
    if (listening.signal.aborted) return
    listening.abort()
    flush()
    captureLayer.remove()
    endPanelResize()
    onEnd()
  }
  const options = { signal: listening.signal }
  window.addEventListener('pointermove', move, options)
  window.addEventListener('pointerup', end, options)
  window.addEventListener('pointercancel', end, options)
  return end
}
