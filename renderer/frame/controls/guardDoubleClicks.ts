const CONTROL = 'button, a, [role]'

/**
 * A list closes the gap when a press has taken a row away, and a dialog uncovers what is below. The second press of a
 * double click would act there on what nobody has looked at: archive the next thread, stage the next file. Fingers know no
 * double click: two quick taps on "back" want to go two pages back. Answers the function that ends this.
 */
export function guardDoubleClicks(): () => void {
  let pressed: Element | null = null
  function follow(event: PointerEvent) {
    const { target, detail, pointerType } = event
    // Who goes on pressing, to take away one after the other, means it.
    if (detail === 2 && pointerType === 'mouse' && pressed?.isConnected === false) withhold(event)
    pressed = target instanceof Element ? target.closest(CONTROL) : null
  }
  window.addEventListener('click', follow, true)
  return () => window.removeEventListener('click', follow, true)
}

/** Keeps the event from what it would press. The kit's buttons must see that there was a click, or they make one themselves. */
export function withhold(event: Event): void {
  event.preventDefault()
  event.target?.addEventListener(event.type, (reached) => reached.stopPropagation(), { once: true })
}
