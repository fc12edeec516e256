import { useAppStore } from '../../state/app/store.ts'
import { useFollowUpQueueStore } from '../../state/threads/followUpQueue.ts'
import type { ShownMessage } from '../../threads/actions/input/shownMessages.ts'

export type MessageFate = 'arrived' | 'lost'

/** What the host has told of a message that this window showed ahead of it, if anything. */
export function messageFate({ threadId, userMessageItemId }: ShownMessage): MessageFate | undefined {
  const item = useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[userMessageItemId]
  const queued = useFollowUpQueueStore.getState().byThread[threadId]?.queue.items ?? []
  if (queued.some((followUp) => followUp.userMessageItemId === userMessageItemId)) return 'arrived'
  if (item?.payload.clientInputDelivery === 'failed') return 'lost'
  return item && item.payload.clientInputDelivery === undefined ? 'arrived' : undefined
}

/** Once the thread is up to date with its host again. Says nothing when its history is let go before. */
export function learnMessageFate(message: ShownMessage, onKnown: (fate: MessageFate) => void): void {
  const stop = useAppStore.subscribe(check)
  const isHeld = () => useAppStore.getState().runtimeItemsByIdByThread[message.threadId] !== undefined
  function check() {
    const fate = messageFate(message)
    if (fate) {
      stop()
      onKnown(fate)
    }
    // A history that is read anew is emptied first, and given its unconfirmed messages back at once.
    else if (!isHeld()) queueMicrotask(() => isHeld() || stop())
  }
  check()
}

/** For a message whose text is offered elsewhere. */
export function removeOwnMessage({ threadId, userMessageItemId, modelSwitchItemId }: ShownMessage): void {
  const { removeThreadRuntimeItem } = useAppStore.getState()
  removeThreadRuntimeItem(threadId, userMessageItemId)
  if (modelSwitchItemId) removeThreadRuntimeItem(threadId, modelSwitchItemId)
}
