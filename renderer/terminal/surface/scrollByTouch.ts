import type { Terminal } from '@xterm/xterm'
import { followTappedLink, TAP_SLOP_PX } from './followTappedLink.ts'

/**
 * Scrolls the buffer with one finger, or sends wheel events if the program handles them. A tap opens the link
 * under the finger. If there is none, it opens the on-screen keyboard.
 */
export function scrollByTouch(pane: HTMLElement, widget: Terminal): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true, passive: false }
  let lastY: number | undefined
  let strayed = 0
  let remainder = 0

  function start(event: TouchEvent) {
    event.stopPropagation()
    event.preventDefault()
    lastY = event.touches.length === 1 ? event.touches[0]!.clientY : undefined
    remainder = strayed = 0
  }
  function move(event: TouchEvent) {
    if (lastY === undefined || event.touches.length !== 1) return
    event.preventDefault()
    event.stopPropagation()
    const { clientX, clientY } = event.touches[0]!
    const deltaY = lastY - clientY
    lastY = clientY
    strayed += Math.abs(deltaY)
    const wheel = new WheelEvent('wheel', { deltaY, clientX, clientY, bubbles: true, cancelable: true })
    if (!widget.element?.dispatchEvent(wheel)) return
    const lines = deltaY / (pane.clientHeight / widget.rows) + remainder
    remainder = lines % 1
    widget.scrollLines(Math.trunc(lines))
  }
  function end({ type, changedTouches: [finger] }: TouchEvent) {
    const isTap = type === 'touchend' && lastY !== undefined && strayed <= TAP_SLOP_PX
    lastY = undefined
    if (!isTap || (finger && followTappedLink(widget, finger))) return
    // If the user closed the on-screen keyboard, the text field still has the focus. Remove the focus first,
    // because only a new focus opens the keyboard again.
    widget.blur()
    widget.focus()
  }

  pane.addEventListener('touchstart', start, options)
  pane.addEventListener('touchmove', move, options)
  pane.addEventListener('touchend', end, options)
  pane.addEventListener('touchcancel', end, options)
  return () => listening.abort()
}
