let isKeyboardOnly = true
let wasLastKeyTab = false
let wasReachedByTab = false

/**
 * Whether the user hasn't used a mouse or touch since the page was loaded, or since they last pressed Tab.
 * This is typical for users of screen readers. Browsers don't reveal whether there is a screen reader.
 */
export const isNavigatingByKeyboard = (): boolean => isKeyboardOnly

/**
 * Whether the focused element was reached with the Tab key, and no other key or pointer was used there since.
 */
export const isPassingByTab = (): boolean => wasReachedByTab

export function trackKeyboardUse(): void {
  window.addEventListener(
    'pointerdown',
    () => {
      isKeyboardOnly = false
      wasLastKeyTab = false
      wasReachedByTab = false
    },
    true,
  )
  window.addEventListener(
    'keydown',
    ({ key }) => {
      if (key === 'Shift') return
      wasLastKeyTab = key === 'Tab'
      if (wasLastKeyTab) isKeyboardOnly = true
      else wasReachedByTab = false
    },
    true,
  )
  window.addEventListener('focusin', () => (wasReachedByTab = wasLastKeyTab), true)
}
