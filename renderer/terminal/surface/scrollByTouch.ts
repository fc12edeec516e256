import type { Terminal } from '@xterm/xterm'

/** One finger scrolls the buffer, or the program when it follows the wheel itself. The touch opens no keyboard. */
export function scrollByTouch(pane: HTMLElement, widget: Terminal): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true, passive: false }
  let lastY: number | undefined
  let remainder = 0

  function start(event: TouchEvent) {
    event.stopPropagation()
    event.preventDefault()
    lastY = event.touches.length === 1 ? event.touches[0]!.clientY : undefined
    remainder = 0
  }
  function move(event: TouchEvent) {
    if (lastY === undefined || event.touches.length !== 1) return
    event.preventDefault()
    event.stopPropagation()
    const { clientX, clientY } = event.touches[0]!
    const deltaY = lastY - clientY
    lastY = clientY
    const wheel = new WheelEvent('wheel', { deltaY, clientX, clientY, bubbles: true, cancelable: true })
    if (!widget.element?.dispatchEvent(wheel)) return
    const lines = deltaY / (pane.clientHeight / widget.rows) + remainder
    remainder = lines % 1
    widget.scrollLines(Math.trunc(lines))
  }
  const end = () => (lastY = undefined)

  pane.addEventListener('touchstart', start, options)
  pane.addEventListener('touchmove', move, options)
  pane.addEventListener('touchend', end, options)
  pane.addEventListener('touchcancel', end, options)
  return () => listening.abort()
}
