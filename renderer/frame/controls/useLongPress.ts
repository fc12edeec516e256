import { type DOMAttributes, useEffect, useState } from 'react'

const HOLD_MS = 450
const MOVE_TOLERANCE_PX = 12

type LongPressHandlers = Pick<
  DOMAttributes<Element>,
  | 'onPointerDown'
  | 'onPointerMove'
  | 'onPointerUp'
  | 'onPointerCancel'
  | 'onTouchEnd'
  | 'onClickCapture'
  | 'onContextMenu'
>

/** What a chip in a message has taken is not for the message around it. */
const taken = new WeakSet<Event>()

const preventDefault = (event: Event) => event.preventDefault()

/** Until the finger leaves: one that has opened a menu must not drag the row beneath it. */
function holdBackDrags(): void {
  const hide = (event: Event) => event.stopImmediatePropagation()
  const end = () => {
    window.removeEventListener('pointermove', hide, true)
    window.removeEventListener('pointerup', end, true)
    window.removeEventListener('pointercancel', end, true)
  }
  window.addEventListener('pointermove', hide, true)
  window.addEventListener('pointerup', end, true)
  window.addEventListener('pointercancel', end, true)
}

type Point = { x: number; y: number }
type OnLongPress = (at: Point) => void

/** Handlers to spread on one element: holding it, or a right click on it, calls back. */
export function useLongPress(callback: OnLongPress | undefined): LongPressHandlers {
  const [press] = useState(createLongPress)
  useEffect(() => press.onFire(callback))
  useEffect(() => press.cancel, [press])
  return callback ? press.handlers : {}
}

function createLongPress() {
  let fire: OnLongPress | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  let start: Point | undefined
  let hasFired = false
  let release = () => {}

  const cancel = () => {
    clearTimeout(timer)
    timer = undefined
    start = undefined
    release()
    release = () => {}
  }

  /** While a finger rests, the system would select text or open a menu of its own. */
  const holdBackSystem = () => {
    document.addEventListener('selectstart', preventDefault, true)
    document.addEventListener('contextmenu', preventDefault, true)
    window.addEventListener('pointerup', cancel)
    window.addEventListener('pointercancel', cancel)
    return () => {
      document.removeEventListener('selectstart', preventDefault, true)
      document.removeEventListener('contextmenu', preventDefault, true)
      window.removeEventListener('pointerup', cancel)
      window.removeEventListener('pointercancel', cancel)
    }
  }

  const handlers: Required<LongPressHandlers> = {
    onPointerDown(event) {
      cancel()
      if (!event.isPrimary || taken.has(event.nativeEvent)) return
      taken.add(event.nativeEvent)
      hasFired = false
      const { pointerType } = event
      if (pointerType !== 'mouse') release = holdBackSystem()
      const at = { x: event.clientX, y: event.clientY }
      start = at
      timer = setTimeout(() => {
        timer = undefined
        hasFired = true
        if (pointerType !== 'mouse') holdBackDrags()
        fire?.(at)
      }, HOLD_MS)
    },
    onPointerMove(event) {
      if (timer === undefined || !start) return
      if (Math.hypot(event.clientX - start.x, event.clientY - start.y) > MOVE_TOLERANCE_PX) cancel()
    },
    onPointerUp: cancel,
    onPointerCancel: cancel,
    // The click that follows would land on whatever has opened under the finger.
    onTouchEnd(event) {
      if (!hasFired || !event.cancelable) return
      hasFired = false
      event.preventDefault()
    },
    onClickCapture(event) {
      if (!hasFired) return
      hasFired = false
      event.preventDefault()
      event.stopPropagation()
    },
    onContextMenu(event) {
      event.preventDefault()
      cancel()
      if (!hasFired && !taken.has(event.nativeEvent)) fire?.({ x: event.clientX, y: event.clientY })
      taken.add(event.nativeEvent)
    },
  }
  const onFire = (callback: OnLongPress | undefined) => {
    fire = callback
  }
  return { handlers, cancel, onFire }
}
