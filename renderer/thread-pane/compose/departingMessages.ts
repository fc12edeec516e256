import { create } from 'zustand'
import type { FollowUp } from '../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../state/app/store.ts'
import { useFollowUpQueueStore } from '../../state/threads/followUpQueue.ts'

/*
 * Messages that are being sent, kept here so that their text stays visible on a bad connection. The
 * conversation shows a message for a working agent only once the host reports it, and any other message only
 * once the messages before it were sent.
 */
const useDepartingStore = create<Readonly<Record<string, readonly FollowUp[]>>>()(() => ({}))
const NONE: readonly FollowUp[] = []

/**
 * Shows a message that is being sent. Call the returned function when the host has the message, or when its
 * text is back in the composer.
 */
export function showDeparting(threadId: string, message: FollowUp): () => void {
  const change = (next: (messages: readonly FollowUp[]) => readonly FollowUp[]) =>
    useDepartingStore.setState((all) => ({ [threadId]: next(all[threadId] ?? NONE) }))
  change((messages) => [...messages, message])
  return () => change((messages) => messages.filter((other) => other !== message))
}

/**
 * How long to wait until an event from the host confirms an accepted message. After a reconnect, the event
 * may arrive long after the response.
 */
const REPORT_LIMIT_MS = 5000

/**
 * Calls `done` once the host reports that an accepted message waits for the agent or is in the conversation,
 * or after a time limit. Until then, keep showing the message as being sent, because nothing else shows it.
 */
export function onceReported(threadId: string, messageId: string, done: () => void): void {
  function look() {
    const { pendingSteerByThreadId, runtimeItemsByIdByThread } = useAppStore.getState()
    const queue = useFollowUpQueueStore.getState().byThread[threadId]?.queue
    const waiting = [pendingSteerByThreadId[threadId], ...(queue?.items ?? [])]
    const isWaiting = waiting.some((followUp) => followUp?.userMessageItemId === messageId)
    if (isWaiting || runtimeItemsByIdByThread[threadId]?.[messageId]) end()
  }
  function end() {
    clearTimeout(timer)
    for (const stop of stops) stop()
    done()
  }
  const timer = setTimeout(end, REPORT_LIMIT_MS)
  const stops = [useAppStore.subscribe(look), useFollowUpQueueStore.subscribe(look)]
  look()
}

/** Messages that the host hasn't reported yet, oldest first. */
export function useDepartingMessages(threadId: string): readonly FollowUp[] {
  const messages = useDepartingStore((all) => all[threadId]) ?? NONE
  const items = useAppStore((state) => messages.length > 0 && state.runtimeItemsByIdByThread[threadId])
  const steering = useAppStore((state) => state.pendingSteerByThreadId[threadId])
  const queue = useFollowUpQueueStore((state) => state.byThread[threadId]?.queue)
  if (messages.length === 0) return NONE
  const waiting = new Set([steering, ...(queue?.items ?? [])].map((followUp) => followUp?.userMessageItemId))
  return messages.filter(({ id }) => !waiting.has(id) && !(items && items[id]))
}
