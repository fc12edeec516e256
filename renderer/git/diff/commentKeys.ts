import type { KeyboardEvent, MouseEvent } from 'react'

/*
 * The diff library shows the "+" button of a line only on hover. These functions make it work with the
 * keyboard and on touch screens, too.
 */

const SIDE = '.diff-table-scroll-container'
const ADD_BUTTON = '.diff-add-widget'

/**
 * Lets the Tab key reach each side of a diff. From there, the arrow keys scroll sideways and move to its
 * lines.
 */
export function letKeysReachDiff(view: HTMLElement): void {
  for (const side of view.querySelectorAll<HTMLElement>(SIDE)) side.tabIndex = 0
}

/** Up and Down move between the "+" buttons of the lines. Enter opens the comment box. */
export function handleCommentKey(event: KeyboardEvent, label: (line: string) => string): void {
  const target = event.target as HTMLElement
  const isOnButton = target.matches(ADD_BUTTON)
  if (!isOnButton && !target.matches(SIDE)) return
  if (isOnButton && (event.key === 'Enter' || event.key === ' ')) {
    event.preventDefault()
    target.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }))
  }
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
  const buttons = step ? [...(target.closest(SIDE)?.querySelectorAll<HTMLElement>(ADD_BUTTON) ?? [])] : []
  const next = step && buttons[buttons.indexOf(target) + step]
  if (!next) return
  event.preventDefault()
  showAddButton(next, label)
}

/** Shows a line's "+" button when the user taps the line, until the next tap elsewhere. */
export function handleCommentTap({ target }: MouseEvent, label: (line: string) => string): void {
  const cell = (target as Element).closest('td')
  const side = cell?.dataset.side
  const button = cell?.parentElement?.querySelector<HTMLElement>(
    `${side ? `[data-add-widget=${side}] ` : ''}${ADD_BUTTON}`,
  )
  if (button && button !== target && getSelection()?.isCollapsed) showAddButton(button, label)
}

function showAddButton(button: HTMLElement, label: (line: string) => string): void {
  const numbers = button
    .closest('tr')
    ?.querySelectorAll('[data-line-num], [data-line-old-num], [data-line-new-num]')
  button.ariaLabel = label([...(numbers ?? [])].at(-1)?.textContent ?? '')
  // Make the button visible, because hidden elements can't take the focus.
  button.style.visibility = 'visible'
  button.focus()
  button.addEventListener('blur', () => button.style.removeProperty('visibility'), { once: true })
}
