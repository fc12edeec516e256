const NAVIGATION_KEYS = [
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
]
const BUTTON_LIKE_INPUTS = 'button checkbox color file image radio range reset submit'.split(' ')

function isTextEntry(target: EventTarget | null): target is HTMLElement {
  if (!(target instanceof HTMLElement)) return false
  if (target.isContentEditable || target instanceof HTMLTextAreaElement) return true
  return target instanceof HTMLInputElement && !BUTTON_LIKE_INPUTS.includes(target.type)
}

const isPlainKey = (event: KeyboardEvent) =>
  !event.isComposing && !event.metaKey && !event.ctrlKey && !event.altKey

/**
 * Marks the page while the user navigates with the keyboard, so that styles can show the focus. In a text
 * field, arrows and Tab only count if they move the focus out of it, except for arrows in a combobox.
 */
export function trackKeyboardNavigation(): void {
  const mark = (isOn: boolean) => document.documentElement.toggleAttribute('data-keyboard-navigation', isOn)
  let pointerInteractions = 0

  const endNavigation = () => {
    pointerInteractions++
    mark(false)
  }
  window.addEventListener('pointerdown', endNavigation, true)
  window.addEventListener('mousedown', endNavigation, true)
  window.addEventListener('blur', endNavigation)

  const handleKey = (event: KeyboardEvent) => {
    if (!isPlainKey(event)) return
    const { key, target } = event
    if (!isTextEntry(target)) {
      if (key === 'Tab' || NAVIGATION_KEYS.includes(key)) mark(true)
      return
    }
    if (key !== 'ArrowDown' && key !== 'ArrowUp') return
    if (target.role === 'combobox') return void mark(true)
    const seen = pointerInteractions
    queueMicrotask(() => {
      const focused = document.activeElement
      if (seen === pointerInteractions && focused !== target && !isTextEntry(focused)) mark(true)
    })
  }
  window.addEventListener('keydown', handleKey, true)

  window.addEventListener('keydown', (event) => {
    if (event.key !== 'Tab' || !isPlainKey(event) || !isTextEntry(event.target)) return
    // The text field may handle Tab itself, for example to indent. This only counts as keyboard navigation if
    // the focus has moved.
    if (!event.defaultPrevented || document.activeElement !== event.target) mark(true)
  })
}
