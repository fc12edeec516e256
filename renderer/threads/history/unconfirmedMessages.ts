import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../state/threads/hostThreadCreation.ts'
import { pendingGuiLaunches } from '../../state/threads/pendingLaunches.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

/** Messages that the host doesn't have yet, or refused: only this window knows of them. */
export function unconfirmedMessages(threadId: string): RuntimeItem[] {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, pendingByThreadId } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const onTheirWay = new Set<unknown>(
    pendingGuiLaunches(pendingByThreadId, threadId).map((launch) => launch.userMessageItemId),
  )
  // The answer to a first start was lost: the next message sends that start again, with this one.
  const { replay, firstMessage } = pendingHostThreadCreation(threadId) ?? {}
  onTheirWay.add((replay ?? firstMessage)?.userMessageItemId)
  return (runtimeItemIdsByThread[threadId] ?? [])
    .map((id) => items[id]!)
    .filter(({ id, type, payload: { clientInputDelivery: delivery } }) => {
      const isUnconfirmed = delivery !== undefined && delivery !== 'accepted'
      return type === 'user_message' && (isUnconfirmed || onTheirWay.has(id))
    })
}

/** Clears a thread's items with `clear`, except these messages. */
export function keepUnconfirmedMessages(threadId: string, clear: () => void): void {
  const messages = unconfirmedMessages(threadId)
  clear()
  if (messages.length > 0) useAppStore.getState().hydrateThreadRuntimeItems(threadId, messages)
}

/** Whether the thread must be read again to learn what became of a message. */
export function hasUncertainMessages(threadId: string): boolean {
  return uncertainMessages(threadId).length > 0
}

/**
 * Call when a thread is up to date with its host. Messages whose answer was lost are then either there, or never
 * arrived. Where the loaded pages don't reach back to when a message was sent, nobody can say yet.
 */
export function failLostMessages(threadId: string): void {
  const { runtimeItemsByIdByThread, applyRuntimeEvents } = useAppStore.getState()
  const { cursor } = getRuntimeHistoryState(threadId)
  const isLost = ({ payload }: RuntimeItem) =>
    cursor === null || runtimeItemsByIdByThread[threadId]?.[String(payload.clientInputAfter)] !== undefined
  applyRuntimeEvents(
    threadId,
    uncertainMessages(threadId)
      .filter(isLost)
      .map(({ id: itemId }) => ({
        type: 'item.updated',
        threadId,
        itemId,
        payload: { clientInputDelivery: 'failed' },
      })),
  )
}

/** For a thread that its host has never had. What was written since is still on its way there. */
export function failAllMessages(threadId: string): void {
  const { runtimeItemsByIdByThread, applyRuntimeEvents } = useAppStore.getState()
  const messages = Object.values(runtimeItemsByIdByThread[threadId] ?? {}).filter(
    ({ type, payload }) => type === 'user_message' && payload.clientInputDelivery !== 'pending',
  )
  const payload = { clientInputDelivery: 'failed' }
  applyRuntimeEvents(
    threadId,
    messages.map(({ id: itemId }) => ({ type: 'item.updated', threadId, itemId, payload })),
  )
}

/** The newest message that the host has. Messages never leave its history, as other items may. */
export function newestConfirmedMessageId(threadId: string): string | undefined {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return runtimeItemIdsByThread[threadId]?.findLast((id) => {
    const { type, payload } = runtimeItemsByIdByThread[threadId]![id]!
    return type === 'assistant_message' || (type === 'user_message' && !payload.clientInputDelivery)
  })
}

/** Their answer was lost: the host may have them. */
function uncertainMessages(threadId: string): RuntimeItem[] {
  return unconfirmedMessages(threadId).filter(({ payload }) => payload.clientInputDelivery === 'uncertain')
}
