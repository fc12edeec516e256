import type { KeyboardEvent } from 'react'

/** Runs the action when Enter or Space is pressed on a focused row or another plain element. */
export function handleActivationKey(
  event: KeyboardEvent,
  action: () => void,
  { stopPropagation = false }: { stopPropagation?: boolean } = {},
): void {
  if (event.key !== 'Enter' && event.key !== ' ') return
  // Keys pressed in a button or field inside the row are for that element.
  if (event.target !== event.currentTarget) return
  event.preventDefault()
  if (stopPropagation) event.stopPropagation()
  action()
}
