import type { Terminal } from '@xterm/xterm'

/** How far a finger strays that only taps. */
const TAP_SLOP_PX = 8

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
    if (!isTap || (finger && followLink(widget, finger))) return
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

/** The terminal knows its links by the mouse alone, of which the browser tells nothing where fingers are taken over. */
function followLink(widget: Terminal, { clientX, clientY }: Touch): boolean {
  const screen = widget.element?.querySelector('.xterm-screen')
  // Nobody above may take it for a selection, or pass it on to the program.
  const tell = (type: string) => screen?.dispatchEvent(new MouseEvent(type, { clientX, clientY }))
  tell('mousemove')
  if (!screen?.classList.contains('xterm-cursor-pointer')) return false
  tell('mousedown')
  tell('mouseup')
  return true
}
