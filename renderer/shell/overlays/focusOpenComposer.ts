import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

export function focusOpenComposer(): void {
  const state = useAppStore.getState()
  const paneId = selectFocusedPaneId(state)
  if (paneId && threadsById(state.threads).has(paneId)) state.requestComposerFocus(paneId)
}

/**
 * The thread that was open comes back ready to be written to, as if it had been chosen. A desktop window hears of its threads
 * only once it is connected. Returns a way to call it off.
 */
export function focusReturningComposer(): () => void {
  const paneId = selectFocusedPaneId(useAppStore.getState())
  const stop = useAppStore.subscribe(check)
  function check(): void {
    const state = useAppStore.getState()
    const hasLeft = paneId === null || selectFocusedPaneId(state) !== paneId
    if (!hasLeft && !threadsById(state.threads).has(paneId)) return
    stop()
    if (!hasLeft && document.activeElement === document.body) state.requestComposerFocus(paneId)
  }
  check()
  return stop
}
