import { digitOf } from '../../../frame/util/digitOf.ts'
import { isComposing } from '../../../frame/util/isComposing.ts'
import type { KeyboardEvent } from 'react'

export const QUESTION_OPTION = '[data-question-option]'

const TEXT_ENTRY =
  'textarea, input:not([type=checkbox], [type=radio]), [contenteditable]:not([contenteditable=false])'

/** In a row of options, the left and right arrows move the focus as well. */
const ROW_KEYS: Readonly<Record<string, string>> = { ArrowLeft: 'ArrowUp', ArrowRight: 'ArrowDown' }

/**
 * Handles the keys of a list of options. Digits press the option with that number. Arrows, Home and End move
 * the focus. Keys that type text are never handled.
 */
export function handleOptionKeys(
  event: KeyboardEvent,
  container: Element,
  selector: string,
  { isRow = false } = {},
): boolean {
  const key = (isRow && ROW_KEYS[event.key]) || event.key
  const digit = digitOf(key)
  const isDigit = digit !== undefined
  // French keyboards, for example, type digits with Shift.
  const isModified = isDigit ? event.altKey || event.ctrlKey || event.metaKey : hasModifier(event)
  if (isModified || isComposing(event)) return false
  const isArrow = key === 'ArrowUp' || key === 'ArrowDown'
  const target = event.target as Element
  if (target.matches(TEXT_ENTRY) && !(isArrow && target.matches(QUESTION_OPTION) && isOneLine(target)))
    return false

  const all = [...container.querySelectorAll<HTMLElement>(selector)]
  const enabled = all.filter((element) => !element.matches(':disabled'))
  const next = isDigit ? all[digit - 1] : neighbour(enabled, key)
  if (!next || !enabled.includes(next)) return false
  stopKey(event)
  if (isDigit && event.repeat) return true
  next.focus()
  if (isDigit) next.click()
  return true
}

const isOneLine = (field: Element) => field.scrollHeight < 2 * parseFloat(getComputedStyle(field).lineHeight)

function neighbour(elements: readonly HTMLElement[], key: string): HTMLElement | undefined {
  const index = elements.findIndex((element) => element === document.activeElement)
  if (key === 'Home') return elements[0]
  if (key === 'End') return elements.at(-1)
  if (key === 'ArrowDown') return elements[(index + 1) % elements.length]
  return key === 'ArrowUp' ? elements.at(Math.max(index, 0) - 1) : undefined
}

export const optionShortcut = (index: number): string | undefined =>
  index < 9 ? String(index + 1) : undefined

export const hasModifier = (event: KeyboardEvent): boolean =>
  event.altKey || event.ctrlKey || event.metaKey || event.shiftKey

export function stopKey(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
