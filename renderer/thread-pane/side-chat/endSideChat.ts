/*
 * Asks the user where a question is due, then tells the host to close the panel of the source
 * thread. Without a thread, only written text leads to a question; with one, the delete preference
 * decides. A refusal returns before the host is called, so nothing changes.
 */
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { askToDiscard } from '../../frame/controls/askToDiscard.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { confirmsThreadDeletes } from '../../threads/actions/removal/deletePreference.ts'

/** Ends a side chat. This deletes its thread or, if nothing was asked yet, its draft. */
export async function endSideChat(
  sourceThreadId: string,
  threadId: string | undefined,
  isWritten: boolean,
): Promise<void> {
  if (!threadId && isWritten && !(await askToDiscard())) return
  if (threadId && confirmsThreadDeletes()) {
    const isConfirmed = await askToConfirm({
      title: t('End the side chat?'),
      body: t('Its conversation will be permanently deleted.'),
      confirmLabel: t('Delete'),
    })
    if (!isConfirmed) return
  }
  await callHost('closeSideChatPanel', sourceThreadId)
}
