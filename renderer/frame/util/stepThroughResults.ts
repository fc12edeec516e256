import type { KeyboardEvent } from 'react'
import { isComposing } from './isComposing.ts'

/**
 * Moves the focus between a search field and the buttons in `data-results` with the arrow keys. Use it on an
 * element that contains all of them.
 */
export function stepThroughResults(event: KeyboardEvent<HTMLElement>): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  if (!step || isComposing(event)) return
  const stops = [
    ...event.currentTarget.querySelectorAll<HTMLElement>('[role=searchbox], [data-results] button'),
  ]
  const from = stops.indexOf(event.target as HTMLElement)
  const next = from < 0 ? undefined : stops[from + step]
  if (!next) return
  event.preventDefault()
  next.focus()
}
