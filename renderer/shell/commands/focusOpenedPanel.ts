import { movesByKeys } from '../../frame/util/keyboardUse.ts'

const TRIES = 40
const TRY_MS = 50

/**
 * Brings someone who moves by keys into the panel beside the panes that a key has opened. Its content loads late. Others look at it
 * and go on writing.
 */
export function focusOpenedPanel(tries = TRIES): void {
  if (!movesByKeys() || tries === 0) return
  const panel = document.querySelector('[data-quorvane-panel][data-shown]:not([inert])')
  const start = panel?.querySelector<HTMLElement>('[role=tab][aria-selected=true], button:enabled')
  if (start) start.focus()
  else setTimeout(focusOpenedPanel, TRY_MS, tries - 1)
}
