import type { KeyboardEvent } from 'react'

/** Makes a row or another plain element answer to the keys that press a focused button. */
export function handleActivationKey(
  event: KeyboardEvent,
  action: () => void,
  { stopPropagation = false }: { stopPropagation?: boolean } = {},
): void {
  if (event.key !== 'Enter' && event.key !== ' ') return
  // Keys pressed in a button or field inside the row belong to that.
  if (event.target !== event.currentTarget) return
  event.preventDefault()
  if (stopPropagation) event.stopPropagation()
  action()
}
