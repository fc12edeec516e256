import type { Terminal } from '@xterm/xterm'

/** How far a finger strays that only taps. */
export const TAP_SLOP_PX = 8
const LONGEST_TAP_MS = 500

/** For a screen that scrolls by itself under a finger. The terminal knows its links by the mouse alone. */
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

/** Whether there was one. */
export function followTappedLink(
  widget: Terminal,
  { clientX, clientY }: Pick<Touch, 'clientX' | 'clientY'>,
): boolean {
  const screen = widget.element?.querySelector('.xterm-screen')
  // Nobody above may take it for a selection, or pass it on to the program.
  const tell = (type: string) => screen?.dispatchEvent(new MouseEvent(type, { clientX, clientY }))
  tell('mousemove')
  if (!screen?.classList.contains('xterm-cursor-pointer')) return false
  tell('mousedown')
  tell('mouseup')
  return true
}
