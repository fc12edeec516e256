import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  emptyDraft,
  isEmptyDraft,
  listDraftAssetPaths,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { retainClientDraftAsset } from './reclaim.ts'

/** Call before a thread goes that its host no longer has. What the user was writing there would go with it unseen. */
export function offerTextOfDeletedThread(threadId: string): void {
  const { threads, threadDraftContents } = useAppStore.getState()
  const thread = threads.find(({ id }) => id === threadId)
  const draft = threadDraftContents[threadId]
  // Whoever deletes a thread here has put it away first.
  if (!thread || thread.archived || !draft || isEmptyDraft(draft)) return
  const releases = listDraftAssetPaths(draft).map(retainClientDraftAsset)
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
