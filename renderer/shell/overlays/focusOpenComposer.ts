import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

export function focusOpenComposer(): void {
  const state = useAppStore.getState()
  const paneId = selectFocusedPaneId(state)
  if (paneId && threadsById(state.threads).has(paneId)) state.requestComposerFocus(paneId)
}

/**
 * Focuses the composer of the thread that was open last, as if the user had just chosen it. Waits for the
 * thread, because a desktop window has no threads until it is connected. Returns a function that cancels
 * this.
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
