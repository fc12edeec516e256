import type { Terminal } from '@xterm/xterm'
import { followTappedLink, TAP_SLOP_PX } from './followTappedLink.ts'

/**
 * One finger scrolls the buffer, or the program when it follows the wheel itself. A tap follows the link below it, and opens
 * the keyboard anywhere else.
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
    // A field that kept the focus when its keyboard was put away gets none for being focused again.
    widget.blur()
    widget.focus()
  }

  pane.addEventListener('touchstart', start, options)
  pane.addEventListener('touchmove', move, options)
  pane.addEventListener('touchend', end, options)
  pane.addEventListener('touchcancel', end, options)
  return () => listening.abort()
}
