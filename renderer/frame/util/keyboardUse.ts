let isKeyboardOnly = true
let wasLastKeyTab = false
let wasReachedByTab = false

/**
 * Whether the user last moved by Tab and has pressed nothing by pointer since, as screen reader users do.
 * Browsers don't reveal whether there is a screen reader.
 */
export const isNavigatingByKeyboard = (): boolean => isKeyboardOnly

/** Whether the focus got to its place by Tab, and nothing was pressed there since. */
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
