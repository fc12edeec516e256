import type { KeyboardEvent } from 'react'

const ROW = '.sidebar-row__label'

/**
 * Moves the focus from row to row with the arrow keys, Home and End, skipping the buttons that Tab stops at.
 * While a row is dragged by keyboard, the drag handles these keys first.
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
