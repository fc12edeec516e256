import { toastQueue } from '@heroui/react/toast'

const DISMISS_DISTANCE_PX = 64
const MOVE_THRESHOLD_PX = 8
const FLY_OUT_MS = 160
const LOWEST_OPACITY = 0.45
const FADE_DISTANCE_PX = 2.5 * DISMISS_DISTANCE_PX
const UPWARD_GIVE = 0.2
const MOST_UPWARD_PX = 24

interface Drag {
  pointerId: number
  startX: number
  startY: number
  x: number
  y: number
}

/** Lets the user swipe a toast off the screen, sideways or down. Returns a function that ends this. */
export function attachToastSwipe(element: HTMLElement, close: () => void): () => void {
  let drag: Drag | undefined
  let hasMoved = false
  let closeTimer: ReturnType<typeof setTimeout> | undefined
  let settleTimer: ReturnType<typeof setTimeout> | undefined

  const setSwipe = (name: 'x' | 'y' | 'opacity', value: string) =>
    element.style.setProperty(`--xv-toast-swipe-${name}`, value)
  const clearMarks = () => {
    delete element.dataset.swipeDragging
    delete element.dataset.swipeDismissing
    for (const name of ['x', 'y', 'opacity']) element.style.removeProperty(`--xv-toast-swipe-${name}`)
  }

  const handleDown = (event: PointerEvent) => {
    if (event.pointerType !== 'touch' || !event.isPrimary) return
    clearTimeout(closeTimer)
    clearMarks()
    element.dataset.swipeDragging = 'true'
    const { pointerId, clientX, clientY } = event
    drag = { pointerId, startX: clientX, startY: clientY, x: clientX, y: clientY }
    hasMoved = false
    toastQueue.pauseAll()
  }

  const handleMove = (event: PointerEvent) => {
    if (drag?.pointerId !== event.pointerId) return
    drag.x = event.clientX
    drag.y = event.clientY
    const dx = drag.x - drag.startX
    const dy = drag.y - drag.startY
    if (!hasMoved && Math.hypot(dx, dy) >= MOVE_THRESHOLD_PX) {
      hasMoved = true
      // Capture the pointer only after it has moved. Otherwise, the buttons in the toast wouldn't react to a
      // tap.
      element.setPointerCapture(event.pointerId)
    }
    setSwipe('x', `${dx}px`)
    setSwipe('y', `${dy >= 0 ? dy : Math.max(dy * UPWARD_GIVE, -MOST_UPWARD_PX)}px`)
    const travel = Math.max(Math.abs(dx), dy, 0)
    setSwipe('opacity', String(Math.max(LOWEST_OPACITY, 1 - travel / FADE_DISTANCE_PX)))
    event.preventDefault()
  }

  const release = (event: PointerEvent, mayDismiss: boolean) => {
    if (drag?.pointerId !== event.pointerId) return
    const dx = drag.x - drag.startX
    const dy = drag.y - drag.startY
    drag = undefined
    toastQueue.resumeAll()
    delete element.dataset.swipeDragging
    const isSideways = Math.abs(dx) >= DISMISS_DISTANCE_PX
    if (mayDismiss && (isSideways || dy >= DISMISS_DISTANCE_PX)) {
      hasMoved = true
      element.dataset.swipeDismissing = 'true'
      if (isSideways && Math.abs(dx) >= dy) setSwipe('x', dx < 0 ? '-110vw' : '110vw')
      else setSwipe('y', '110vh')
      setSwipe('opacity', '0')
      closeTimer = setTimeout(close, FLY_OUT_MS)
    } else {
      clearMarks()
    }
    // Reset this only after the click that follows the release, because the click must not count as a press
    // on the toast.
    settleTimer = setTimeout(() => (hasMoved = false))
  }

  // The element that was touched first loses the pointer when the toast captures it. Ignore that event, which
  // bubbles up to here.
  const handleLostCapture = (event: PointerEvent) => {
    if (event.target === element) release(event, false)
  }

  const swallowClick = (event: MouseEvent) => {
    if (!hasMoved) return
    event.preventDefault()
    event.stopPropagation()
  }

  const listeners = new AbortController()
  const { signal } = listeners
  element.addEventListener('pointerdown', handleDown, { signal })
  element.addEventListener('pointermove', handleMove, { signal })
  element.addEventListener('pointerup', (event) => release(event, true), { signal })
  element.addEventListener('pointercancel', (event) => release(event, false), { signal })
  element.addEventListener('lostpointercapture', handleLostCapture, { signal })
  element.addEventListener('touchmove', keepFromScrolling, { signal, passive: false })
  element.addEventListener('click', swallowClick, { signal, capture: true })
  return () => {
    listeners.abort()
    clearTimeout(closeTimer)
    clearTimeout(settleTimer)
    if (drag) toastQueue.resumeAll()
  }
}

/**
 * Keeps the browser from scrolling a description that is fully visible. Otherwise, it would take over the
 * touch and end the swipe.
 */
function keepFromScrolling(event: TouchEvent): void {
  const text = (event.target as Element).closest('.xv-toast__description')
  if (text && text.scrollHeight <= text.clientHeight && event.cancelable) event.preventDefault()
}
