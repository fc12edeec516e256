import type { FollowUp } from '../../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useFollowUpQueueStore } from '../../../state/threads/followUpQueue.ts'

/**
 * A message that was sent, and found the agent at work, waits in the host's queue, where it can be edited and removed.
 * It leaves the timeline until its turn begins. The answer stops that.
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
  // Without a delivery it is the host's own item, and the queue is out of date.
  if (!runtimeItemsByIdByThread[threadId]?.[String(userMessageItemId)]?.payload.clientInputDelivery) return
  for (const itemId of [userMessageItemId, modelSwitchItemId]) {
    if (typeof itemId === 'string') removeThreadRuntimeItem(threadId, itemId)
  }
}
