import type { KeyboardEvent } from 'react'
import { isComposing } from './isComposing.ts'

/** For what holds a search field and, in `data-results`, the buttons it found: arrow keys lead there and back. */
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
