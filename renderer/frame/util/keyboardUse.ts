let isKeyboardOnly = true
let wasLastKeyTab = false
let wasReachedByTab = false

/**
 * Whether the user has pressed nothing by pointer since they last moved by Tab, as someone with a screen reader does. Browsers
 * don't tell whether there is one.
 */
export const movesByKeys = (): boolean => isKeyboardOnly

/** Whether Tab brought the focus to where it is, and nothing was pressed there since. */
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
