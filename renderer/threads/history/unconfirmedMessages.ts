import { useAppStore } from '../../state/app/store.ts'
import { pendingGuiLaunches } from '../../state/threads/launchTracking.ts'
import type { RuntimeItem } from '../runtime/types.ts'

/** Messages that the host doesn't have yet, or refused: only this window knows of them. */
export function unconfirmedMessages(threadId: string): RuntimeItem[] {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const onTheirWay = new Set([...pendingGuiLaunches(threadId)].map((launch) => launch.userMessageItemId))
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
 * Call when a thread has everything that its host has. Messages whose answer was lost are then either there, or never
 * arrived. One that still arrives takes its place by the host's own report of it.
 */
export function failLostMessages(threadId: string): void {
  const { applyRuntimeEvents } = useAppStore.getState()
  applyRuntimeEvents(
    threadId,
    uncertainMessages(threadId).map(({ id: itemId }) => ({
      type: 'item.updated',
      threadId,
      itemId,
      payload: { clientInputDelivery: 'failed' },
    })),
  )
}

/** Their answer was lost: the host may have them. */
function uncertainMessages(threadId: string): RuntimeItem[] {
  return unconfirmedMessages(threadId).filter(({ payload }) => payload.clientInputDelivery === 'uncertain')
}
