import type { KeyboardEvent } from 'react'

const ROW = '.sidebar-row__label'

/**
 * Moves the focus from row to row with the arrow keys, Home and End. Skips the buttons in the rows, which the
 * user reaches with Tab. While the user drags a row by keyboard, these keys move that row instead.
 */
export function moveThroughRows(event: KeyboardEvent<HTMLElement>): void {
  const { key, target, currentTarget, defaultPrevented } = event
  if (defaultPrevented || event.ctrlKey || event.metaKey || event.altKey || event.shiftKey) return
  if (!(target instanceof HTMLElement) || !target.matches(ROW)) return
  const rows = [...currentTarget.querySelectorAll<HTMLElement>(ROW)].filter((row) => row.checkVisibility())
  const at = rows.indexOf(target)
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: rows.length - 1 }[key]
  if (next === undefined) return
  event.preventDefault()
  rows[next]?.focus()
}
