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

/** Events that an inner element has handled, such as a chip in a message. Outer elements ignore them. */
const taken = new WeakSet<Event>()

const preventDefault = (event: Event) => event.preventDefault()

/**
 * Ignores the finger's movements until it is lifted. Otherwise, a finger that has opened a menu by a long
 * press could also drag the row below it.
 */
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

/** Returns handlers to spread on one element. A long press or a right click on it runs the callback. */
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

  /**
   * Keeps the system from selecting text or opening its own menu during the press. Returns a function that
   * ends this.
   */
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
    // Blocks the click that browsers send after a long press. It would land on whatever has opened under the
    // finger.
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
