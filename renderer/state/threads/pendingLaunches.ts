import type { RuntimeItem } from '../conversation/items/types.ts'
import type { Slice } from '../app/slice.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'

/*
 * After the user has sent a message, the host still reports the thread as idle until its agent starts
 * working. So every message that is being sent is recorded here. Until the host has received it, reports that
 * the thread is idle don't change the thread's status.
 */

/** A message that is being sent to an agent whose thread has a graphical view instead of a terminal. */
export type PendingGuiLaunch = {
  id: number
  /** Id of the item that shows the message until the host sends its own copy. */
  userMessageItemId?: string
  /** Whether the host is known to have the message. */
  canonicalMessageSeen: boolean
}

export type PendingLaunchActions = {
  /**
   * Call before sending a message. Until the host reports the turn, or the returned function is called,
   * reports of an idle thread don't change the thread's status.
   */
  holdPendingInput: (threadId: string) => () => void
  /** Records which item shows the last message sent, so that the host's copy of it can be recognised. */
  noteOptimisticUserMessage: (threadId: string, userMessageItemId: string) => void
  /**
   * Stops treating a thread's messages as being sent. Call when the host's reports show that it has received
   * them.
   */
  settlePendingLaunch: (threadId: string) => void
}

let lastId = 0

export const createPendingLaunchActions: Slice<PendingLaunchActions> = (set) => {
  const update = (
    threadId: string,
    change: (launches: readonly PendingGuiLaunch[]) => readonly PendingGuiLaunch[],
  ) =>
    set(({ pendingByThreadId: pending }) => ({
      pendingByThreadId: withPendingLaunches(
        pending,
        threadId,
        change(pendingGuiLaunches(pending, threadId)),
      ),
    }))
  return {
    holdPendingInput: (threadId) => {
      const id = ++lastId
      update(threadId, (launches) => [...launches, { id, canonicalMessageSeen: false }])
      return () => update(threadId, (launches) => without(launches, (launch) => launch.id === id))
    },
    noteOptimisticUserMessage: (threadId, userMessageItemId) => {
      update(threadId, (launches) => {
        const latest = launches.at(-1)
        return latest ? launches.with(-1, { ...latest, userMessageItemId }) : launches
      })
    },
    settlePendingLaunch: (threadId) => update(threadId, () => none),
  }
}

const none: readonly PendingGuiLaunch[] = []

/** The thread's messages that are being sent, oldest first. */
export function pendingGuiLaunches(pending: PendingThreads, threadId: string): readonly PendingGuiLaunch[] {
  return pending[threadId]?.launches ?? none
}

export function withPendingLaunches(
  pending: PendingThreads,
  threadId: string,
  launches: readonly PendingGuiLaunch[],
): PendingThreads {
  return withPending(pending, threadId, { launches: launches.length > 0 ? launches : undefined })
}

/**
 * Returns the messages that the host may not have received yet. Drops those that are in the thread's complete
 * history (`items`), or were in it when it was last read.
 */
export function unconfirmedLaunches(
  launches: readonly PendingGuiLaunch[],
  items: readonly { id: string }[],
): readonly PendingGuiLaunch[] {
  const ids = new Set(items.map(({ id }) => id))
  return without(launches, (launch) => launch.canonicalMessageSeen || ids.has(launch.userMessageItemId ?? ''))
}

/**
 * Call before dropping a thread's history to read it again. Marks the messages that were already in the
 * history from the host, and have therefore arrived.
 */
export function withClearedTranscript(
  pending: PendingThreads,
  threadId: string,
  items: Record<string, RuntimeItem>,
): PendingThreads {
  const launches = pendingGuiLaunches(pending, threadId)
  const isProven = ({ userMessageItemId, canonicalMessageSeen }: PendingGuiLaunch) => {
    const item = userMessageItemId !== undefined && items[userMessageItemId]
    return !canonicalMessageSeen && item && !item.observedLive
  }
  if (!launches.some(isProven)) return pending
  return withPendingLaunches(
    pending,
    threadId,
    launches.map((launch) => (isProven(launch) ? { ...launch, canonicalMessageSeen: true } : launch)),
  )
}

function without(
  launches: readonly PendingGuiLaunch[],
  isSettled: (launch: PendingGuiLaunch) => boolean,
): readonly PendingGuiLaunch[] {
  return launches.some(isSettled) ? launches.filter((launch) => !isSettled(launch)) : launches
}
