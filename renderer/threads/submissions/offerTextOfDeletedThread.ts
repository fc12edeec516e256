import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  emptyDraft,
  isEmptyDraft,
  listDraftAssetPaths,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { typedHandoff } from '../../thread-pane/pane/providerSwitch/typedHandoff.ts'
import { retainClientDraftAsset } from './reclaim.ts'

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
  const releases = listDraftAssetPaths(draft).map(retainClientDraftAsset)
  if (handoffId) {
    typedHandoff.forget(threadId)
    clearThreadDraftContent(handoffId)
  }
  toast.warning(t('“{title}” was deleted elsewhere while you were writing there.', { title: thread.title }), {
    timeout: 0,
    onClose: () => releases.forEach((release) => release()),
    actionProps: {
      children: t('Keep the text for a new thread'),
      onPress() {
        const { draftContents, saveDraftContent } = useAppStore.getState()
        const written = draftContents[thread.projectId] ?? emptyDraft
        saveDraftContent(thread.projectId, mergeDraftContent(written, draft))
      },
    },
  })
}
