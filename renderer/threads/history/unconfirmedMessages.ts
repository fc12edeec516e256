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
