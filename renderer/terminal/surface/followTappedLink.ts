import type { Terminal } from '@xterm/xterm'

/** The maximum movement of a finger during a tap. */
export const TAP_SLOP_PX = 8
const LONGEST_TAP_MS = 500

/**
 * Makes links work on touch screens where the terminal scrolls natively. The widget itself detects links only
 * from mouse events.
 */
export function followTappedLinks(pane: HTMLElement, widget: Terminal): () => void {
  const listening = new AbortController()
  const options = { signal: listening.signal, capture: true, passive: true }
  let start: PointerEvent | undefined
  pane.addEventListener('pointerdown', (event) => (start = event), options)
  pane.addEventListener(
    'pointerup',
    (event) => {
      if (event.pointerType !== 'touch' || start?.pointerId !== event.pointerId) return
      const strayed = Math.hypot(event.clientX - start.clientX, event.clientY - start.clientY)
      if (strayed <= TAP_SLOP_PX && event.timeStamp - start.timeStamp < LONGEST_TAP_MS)
        followTappedLink(widget, event)
    },
    options,
  )
  return () => listening.abort()
}

/** Opens the link at a touch. Returns false if there is none. */
export function followTappedLink(
  widget: Terminal,
  { clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>,
): boolean {
  const screen = widget.element?.querySelector('.xterm-screen')
  // These events don't bubble, so no parent element starts a selection or sends them to the program.
  const tell = (type: string) => screen?.dispatchEvent(new MouseEvent(type, { clientX, clientY }))
  tell('mousemove')
  if (!screen?.classList.contains('xterm-cursor-pointer')) return false
  tell('mousedown')
  tell('mouseup')
  return true
}
