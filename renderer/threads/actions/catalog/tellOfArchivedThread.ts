import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isEmptyDraft } from '../../../state/drafts/draftContent.ts'
import { getThread, threadsById } from '../../../state/selectors/records.ts'
import { navigateToThread } from '../navigation/navigateToThread.ts'
import { unarchiveThreadCommand } from './threadCommands.ts'

const READING_MS = 10_000

/** Another window or device has taken it off this screen. What was being written there comes back with it. */
export function tellOfArchivedThread(threadId: string): void {
  const thread = getThread(threadId)
  if (!thread) return
  const draft = useAppStore.getState().threadDraftContents[threadId]
  const wasWriting = draft !== undefined && !isEmptyDraft(draft)
  const key = toast(t('“{title}” was archived.', { title: thread.title }), {
    timeout: wasWriting ? 0 : READING_MS,
    onClose: () => stopWatching(),
    actionProps: {
      children: t('Restore'),
      onPress() {
        unarchiveThreadCommand(threadId)
        navigateToThread(threadId)
      },
    },
  })
  // Restored or deleted elsewhere, it would else still be offered.
  const stopWatching = useAppStore.subscribe(
    ({ threads }) => threadsById(threads).get(threadId)?.archived === true,
    (isArchived) => {
      if (!isArchived) toast.close(key)
    },
  )
}
