import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { isEmptyDraft } from '../../../state/drafts/draftContent.ts'
import { getThread, threadsById } from '../../../state/selectors/records.ts'
import { shownPanes } from '../../../state/view/viewPanes.ts'
import { navigateToThread } from '../navigation/navigateToThread.ts'
import { unarchiveThreadCommand } from './threadCommands.ts'

const READING_MS = 10_000

/**
 * Notifies the user of archived threads that the user didn't archive one by one: another window or device
 * archived them, or the user archived a whole worktree. The notice offers to restore them with their unsent
 * text.
 */
export function notifyArchivedThreads(threadIds: readonly string[]): void {
  const { threadDraftContents, view } = useAppStore.getState()
  const shown = shownPanes(view).find((id) => threadIds.includes(id)) ?? threadIds[0]
  const thread = shown === undefined ? undefined : getThread(shown)
  if (!thread) return
  const wasWriting = threadIds.some((id) => {
    const draft = threadDraftContents[id]
    return draft !== undefined && !isEmptyDraft(draft)
  })
  const count = threadIds.length
  const title =
    count === 1
      ? t('“{title}” was archived.', { title: thread.title })
      : t('{count} threads of this worktree were archived.', { count })
  const key = toast(title, {
    timeout: wasWriting ? 0 : READING_MS,
    onClose: () => stopWatching(),
    actionProps: {
      children: t('Restore'),
      onPress() {
        threadIds.forEach(unarchiveThreadCommand)
        navigateToThread(thread.id)
      },
    },
  })
  // Close the notice if the threads were restored or deleted elsewhere, or if their host
  // refused to archive them.
  const stopWatching = useAppStore.subscribe(
    ({ threads }) => threadIds.some((id) => threadsById(threads).get(id)?.archived),
    (areArchived) => {
      if (!areArchived) toast.close(key)
    },
  )
}
