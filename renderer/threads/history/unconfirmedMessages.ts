import { getRuntimeHistoryState } from '../../runtime/history/runtimeHistoryState.ts'
import { useAppStore } from '../../state/app/store.ts'
import { pendingHostThreadCreation } from '../../state/threads/hostThreadCreation.ts'
import { pendingGuiLaunches } from '../../state/threads/pendingLaunches.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

/** Messages that the host hasn't confirmed, or has rejected. They may exist only in this window. */
export function unconfirmedMessages(threadId: string): RuntimeItem[] {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread, pendingByThreadId } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const onTheirWay = new Set<unknown>(
    pendingGuiLaunches(pendingByThreadId, threadId).map((launch) => launch.userMessageItemId),
  )
  // If the host's response to the creation of the thread was lost, the first message is unconfirmed until the
  // next message repeats that request.
  const { replay, firstMessage } = pendingHostThreadCreation(threadId) ?? {}
  onTheirWay.add((replay ?? firstMessage)?.userMessageItemId)
  return (runtimeItemIdsByThread[threadId] ?? [])
    .map((id) => items[id]!)
    .filter(({ id, type, payload: { clientInputDelivery: delivery } }) => {
      const isUnconfirmed = delivery !== undefined && delivery !== 'accepted'
      return type === 'user_message' && (isUnconfirmed || onTheirWay.has(id))
    })
}

/** Calls `clear` to remove a thread's items, but keeps its unconfirmed messages. */
export function keepUnconfirmedMessages(threadId: string, clear: () => void): void {
  const messages = unconfirmedMessages(threadId)
  clear()
  if (messages.length > 0) useAppStore.getState().hydrateThreadRuntimeItems(threadId, messages)
}

/** Whether the thread must be read again to find out if a message arrived. */
export function hasUncertainMessages(threadId: string): boolean {
  return uncertainMessages(threadId).length > 0
}

/**
 * Marks messages as failed if the host's response to them was lost, and the host's history doesn't contain
 * them. Skips messages from a time that the loaded part of the history doesn't cover. Call when a thread is
 * up to date with its host.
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

/**
 * Marks the messages of a thread as failed, except those that are still being sent. Call for a thread that
 * its host never had.
 */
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

/**
 * Id of the newest message that the host has. Other items may be removed from its history, but a message can
 * always be found there.
 */
export function newestConfirmedMessageId(threadId: string): string | undefined {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return runtimeItemIdsByThread[threadId]?.findLast((id) => {
    const { type, payload } = runtimeItemsByIdByThread[threadId]![id]!
    return type === 'assistant_message' || (type === 'user_message' && !payload.clientInputDelivery)
  })
}

/** Messages that the host may have, because its response was lost. */
function uncertainMessages(threadId: string): RuntimeItem[] {
  return unconfirmedMessages(threadId).filter(({ payload }) => payload.clientInputDelivery === 'uncertain')
}
