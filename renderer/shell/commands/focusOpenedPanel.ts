import { movesByKeys } from '../../frame/util/keyboardUse.ts'

const LOADS_WITHIN_MS = 30_000
const TRY_MS = 50

/**
 * Brings someone who moves by keys into the panel beside the panes that a key has opened. Its content loads late: if the focus
 * has gone elsewhere by then, it stays there. Others look at the panel and go on writing.
 */
export function focusOpenedPanel(): void {
  if (!movesByKeys()) return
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
