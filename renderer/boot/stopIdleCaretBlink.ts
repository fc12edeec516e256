const REST_AFTER_MS = 10_000
const FIELDS = 'input, textarea, [contenteditable]'

/**
 * Stops the caret from blinking once the user hasn't typed for a while, as many other programs do. With each
 * blink, the browser composites the whole window again, which is most of the work of an idle window.
 */
export function stopIdleCaretBlink(): void {
  let resting: HTMLElement | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  const rest = () => {
    const field = document.activeElement
    if (!(field instanceof HTMLElement) || !field.matches(FIELDS)) return
    field.style.setProperty('caret-animation', 'manual')
    resting = field
  }
  const wake = () => {
    resting?.style.removeProperty('caret-animation')
    resting = undefined
    clearTimeout(timer)
    timer = setTimeout(rest, REST_AFTER_MS)
  }
  for (const event of ['keydown', 'pointerdown', 'focusin']) document.addEventListener(event, wake, true)
}
