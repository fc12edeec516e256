import { isNavigatingByKeyboard } from '../../frame/util/keyboardUse.ts'

const LOADS_WITHIN_MS = 30_000
const TRY_MS = 50

/**
 * Moves the focus into a side panel that was opened by a key, for users who navigate by keyboard. The panel's
 * content loads late: if the focus has moved elsewhere by then, it stays there. For other users, the focus
 * isn't moved, because they only look at the panel and go on typing.
 */
export function focusOpenedPanel(): void {
  if (!isNavigatingByKeyboard()) return
  const before = document.activeElement
  const startedAt = Date.now()
  const timer = setInterval(() => {
    const panel = document.querySelector('[data-quorvane-panel][data-shown]:not([inert])')
    const start = panel?.querySelector<HTMLElement>('[role=tab][aria-selected=true], button:enabled')
    const isOver = document.activeElement !== before || Date.now() - startedAt > LOADS_WITHIN_MS
    if (start && !isOver) start.focus()
    if (start || isOver) clearInterval(timer)
  }, TRY_MS)
}
