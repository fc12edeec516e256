const CONTROL = 'button, a, [role]'

/**
 * Blocks the second press of a double click if the first one removed the pressed element. When a row
 * disappears or a dialog closes, the second press would hit what is there instead, and archive the next
 * thread or stage the next file. Touch is exempt, because two quick taps on "Back" mean two pages. Returns a
 * function that removes the listener.
 */
export function guardDoubleClicks(): () => void {
  let pressed: Element | null = null
  function follow(event: PointerEvent) {
    const { target, detail, pointerType } = event
    // The first press has removed its button, so the second half of a double click would hit another one.
    // Don't block more presses than that, because the user may want to remove one row after another.
    if (detail === 2 && pointerType === 'mouse' && pressed?.isConnected === false) withhold(event)
    pressed = target instanceof Element ? target.closest(CONTROL) : null
  }
  window.addEventListener('click', follow, true)
  return () => window.removeEventListener('click', follow, true)
}

/**
 * Keeps the event from pressing anything. The event must still reach its target, because the component
 * library's buttons create a click themselves if they don't receive one.
 */
export function withhold(event: Event): void {
  event.preventDefault()
  event.target?.addEventListener(event.type, (reached) => reached.stopPropagation(), { once: true })
}
