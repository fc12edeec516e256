import type { DraftOwnerKind } from '../state/app/env.ts'
import { useAppStore } from '../state/app/store.ts'
import type { DraftContent } from '../state/drafts/draftContent.ts'

/**
 * Tells what a draft holds, at once and at each change, another window's included: a text that was sent over there
 * must not stay here to be sent again.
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
