import type { DraftOwnerKind } from '../state/app/env.ts'
import { useAppStore } from '../state/app/store.ts'
import type { DraftContent } from '../state/drafts/draftContent.ts'

/**
 * Calls the listener with the stored draft, now and after each change, including changes in other windows.
 * Otherwise, a text that was sent in another window could be sent again from this one.
 */
export function watchStoredDraft(
  kind: DraftOwnerKind,
  ownerId: string,
  listener: (stored: DraftContent | undefined) => void,
  catchUp = () => useAppStore.getState().catchUpDraftContent(kind, ownerId),
): () => void {
  catchUp()
  const stop = useAppStore.subscribe(
    (state) => (kind === 'project' ? state.draftContents : state.threadDraftContents)[ownerId],
    listener,
    { fireImmediately: true },
  )
  window.addEventListener('storage', catchUp)
  return () => {
    stop()
    window.removeEventListener('storage', catchUp)
  }
}
