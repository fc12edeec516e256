import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { threadsById } from '../../state/selectors/records.ts'

export function focusOpenComposer(): void {
  const state = useAppStore.getState()
  const paneId = selectFocusedPaneId(state)
  if (paneId && threadsById(state.threads).has(paneId)) state.requestComposerFocus(paneId)
}
