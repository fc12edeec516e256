import type { KeyboardEvent } from 'react'

/**
 * Handles keys that the component library's menu doesn't: Tab closes the menu, and the arrow keys move to and
 * from the small button at a row's end.
 */
export function handleMenuKeys(event: KeyboardEvent, close: () => void): void {
  const focused = event.target as Element
  const row = focused.closest<HTMLElement>('[role="menuitem"]')
  const endAction = row?.querySelector<HTMLElement>('.menu-row__end-action:enabled')
  if (event.key === 'Tab') close()
  else if (event.key === 'ArrowRight' && focused === row && endAction) endAction.focus()
  else if (event.key === 'ArrowLeft' && focused === endAction) row?.focus()
  else return
  event.preventDefault()
  event.stopPropagation()
}
