import type { Page } from 'playwright-core'

/**
 * Simulates an on-screen keyboard, which emulated phones lack. It covers the lower part of the page while a
 * text field has the focus, and like real ones it opens and closes after a short delay.
 */
export const addOnScreenKeyboard = (page: Page): Promise<void> => page.evaluate(showKeyboardWithFields)

function showKeyboardWithFields(): void {
  /** The keyboard is lower on a phone that is held sideways. */
  const height = () => Math.min(300, innerHeight / 2)
  const MOVING_MS = 120
  const visual = window.visualViewport!
  const isOpen = () => document.documentElement.hasAttribute('data-test-keyboard')
  Object.defineProperty(visual, 'height', { get: () => innerHeight - (isOpen() ? height() : 0) })
  /** Whether the field is a code editor. These get their input through EditContext, and aren't editable. */
  const isCodeEditor = (field: Element) => 'editContext' in field && field.editContext !== null
  const follow = () =>
    setTimeout(() => {
      const field = document.activeElement!
      const isWriting = field.matches('input, textarea, [contenteditable=true]') || isCodeEditor(field)
      if (isWriting === isOpen()) return
      document.documentElement.toggleAttribute('data-test-keyboard', isWriting)
      visual.dispatchEvent(new Event('resize'))
    }, MOVING_MS)
  for (const type of ['focusin', 'focusout']) document.addEventListener(type, follow)
}

export const keyboardOn = (page: Page) => page.locator('html[data-test-keyboard]')
