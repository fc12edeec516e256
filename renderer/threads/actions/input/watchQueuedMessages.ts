import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useFollowUpQueueStore } from '../../../state/threads/followUpQueue.ts'

/**
 * Removes a sent message from the timeline while it waits in the host's queue, where the user can edit or
 * delete it. When the message's turn begins, the timeline shows it again. Returns a function that stops this.
 */
export function watchQueuedMessages(): () => void {
  return useFollowUpQueueStore.subscribe(({ byThread }) => {
    for (const [threadId, { queue }] of Object.entries(byThread)) {
      for (const followUp of queue.items) removeShownCopy(threadId, followUp)
    }
  })
}

function removeShownCopy(threadId: string, { userMessageItemId, modelSwitchItemId }: FollowUp): void {
  const { runtimeItemsByIdByThread, removeThreadRuntimeItem } = useAppStore.getState()
  // An item without `clientInputDelivery` comes from the host. The message has then left the queue, so keep
  // it.
  if (!runtimeItemsByIdByThread[threadId]?.[String(userMessageItemId)]?.payload.clientInputDelivery) return
  for (const itemId of [userMessageItemId, modelSwitchItemId]) {
    if (typeof itemId === 'string') removeThreadRuntimeItem(threadId, itemId)
  }
}
