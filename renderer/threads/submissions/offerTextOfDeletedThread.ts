import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { emptyDraft, isEmptyDraft, mergeDraftContent } from '../../state/drafts/draftContent.ts'
import { typedHandoff } from '../../thread-pane/pane/providerSwitch/typedHandoff.ts'
import { offerLostText } from './offerLostText.ts'

/** Call before a thread goes that its host no longer has. What the user was writing there would go with it unseen. */
export function offerTextOfDeletedThread(threadId: string): void {
  const { threads, threadDraftContents, clearThreadDraftContent } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  const handoffId = typedHandoff.read(threadId)?.draftId ?? ''
  const draft = mergeDraftContent(
    threadDraftContents[threadId] ?? emptyDraft,
    threadDraftContents[handoffId] ?? emptyDraft,
  )
  // Whoever deletes a thread here has put it away first.
  if (!thread || thread.archived || isEmptyDraft(draft)) return
  offerLostText(
    t('“{title}” was deleted elsewhere while you were writing there.', { title: thread.title }),
    draft,
    thread,
  )
  if (handoffId) {
    typedHandoff.forget(threadId)
    clearThreadDraftContent(handoffId)
  }
}
