import { type PointerEvent as ReactPointerEvent, useCallback, useEffect, useRef } from 'react'
import { beginPanelResize, endPanelResize } from './usePanelResizeStore.ts'

export type ResizeAxis = 'x' | 'y'

export interface ResizeDrag {
  axis: ResizeAxis
  /** Receives the distance from the start in pixels, to the right or down. Called at most once per frame. */
  onMove: (distance: number) => void
  /** Called after the last `onMove`. */
  onEnd: () => void
}

/**
 * Returns a function that starts a drag on a pressed divider. The drag ends when the pointer is released,
 * another drag begins or the component unmounts.
 */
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

/** Returns how an arrow key moves a divider along its axis: 1 to the right or down, -1 back, or 0. */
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

  // An invisible layer over the window keeps the resize cursor everywhere, and stops embedded pages from
  // taking the pointer's events.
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
