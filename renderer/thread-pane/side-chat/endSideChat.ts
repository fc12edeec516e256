import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { confirmsThreadDeletes } from '../../threads/actions/removal/deletePreference.ts'

/** With the side chat goes its thread, once something was asked there. */
export async function endSideChat(sourceThreadId: string, threadId: string | undefined): Promise<void> {
  if (threadId && confirmsThreadDeletes()) {
    const isConfirmed = await askToConfirm({
      title: t('End the side chat?'),
      body: t('Its conversation is deleted for good.'),
      confirmLabel: t('Delete'),
    })
    if (!isConfirmed) return
  }
  await callHost('closeSideChatPanel', sourceThreadId)
}
