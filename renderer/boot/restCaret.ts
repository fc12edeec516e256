const REST_AFTER_MS = 10_000
const FIELDS = 'input, textarea, [contenteditable]'

/**
 * With each blink of the caret a browser composes the whole window anew, which is most of what an idle one costs. As in
 * many other programs it stays lit once nobody has typed for a while.
 */
export function restCaret(): void {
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
