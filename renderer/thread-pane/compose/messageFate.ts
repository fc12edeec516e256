import { useAppStore } from '../../state/app/store.ts'
import { useFollowUpQueueStore } from '../../state/threads/followUpQueue.ts'
import type { ShownMessage } from '../../threads/actions/input/shownMessages.ts'

export type MessageFate = 'arrived' | 'lost'

/** Whether a message that this window shows has arrived. Undefined until the host has reported that. */
export function messageFate({ threadId, userMessageItemId }: ShownMessage): MessageFate | undefined {
  const item = useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[userMessageItemId]
  const queued = useFollowUpQueueStore.getState().byThread[threadId]?.queue.items ?? []
  if (queued.some((followUp) => followUp.userMessageItemId === userMessageItemId)) return 'arrived'
  if (item?.payload.clientInputDelivery === 'failed') return 'lost'
  return item && item.payload.clientInputDelivery === undefined ? 'arrived' : undefined
}

/**
 * Calls `onKnown` with whether the message has arrived, once the thread is up to date with its host again.
 * Never calls it if the thread's history is removed from memory before that.
 */
export function whenMessageFateKnown(message: ShownMessage, onKnown: (fate: MessageFate) => void): void {
  const stop = useAppStore.subscribe(check)
  const isHeld = () => useAppStore.getState().runtimeItemsByIdByThread[message.threadId] !== undefined
  function check() {
    const fate = messageFate(message)
    if (fate) {
      stop()
      onKnown(fate)
    }
    // Stop if the thread's history was removed from memory. Check that a little later, because the history is
    // also cleared for a moment when it is read again. Unconfirmed messages are then restored at once.
    else if (!isHeld()) queueMicrotask(() => isHeld() || stop())
  }
  check()
}

/** Removes a message from the conversation, because no host has it. */
export function removeOwnMessage({ threadId, userMessageItemId, modelSwitchItemId }: ShownMessage): void {
  const { removeThreadRuntimeItem } = useAppStore.getState()
  removeThreadRuntimeItem(threadId, userMessageItemId)
  if (modelSwitchItemId) removeThreadRuntimeItem(threadId, modelSwitchItemId)
}
