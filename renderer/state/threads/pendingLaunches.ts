import type { RuntimeItem } from '../conversation/items/types.ts'
import type { Slice } from '../app/slice.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'

/*
 * After a message is sent, the host's rows still call the thread idle until the host first reports the turn.
 * Every message being sent is recorded here. Until it has arrived, such rows don't change the thread's live
 * state.
 */

/** A message that is being sent to the agent of a `gui` thread. */
export type PendingGuiLaunch = {
  id: number
  /** The item that shows the message before the host does. */
  userMessageItemId?: string
  /** Whether the host is known to have the message. */
  canonicalMessageSeen: boolean
}

export type PendingLaunchActions = {
  /**
   * Call before sending. Returns a function that releases the hold. Most holds end earlier, when the host
   * reports the turn.
   */
  holdPendingInput: (threadId: string) => () => void
  /** Records which item shows the last message sent, so that the host's copy of it can be recognised. */
  noteOptimisticUserMessage: (threadId: string, userMessageItemId: string) => void
  /** Ends all holds of a thread, because the host has taken over. */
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
 * Drops the messages that the host is known to have, from the thread's complete history or from an earlier
 * read.
 */
export function unconfirmedLaunches(
  launches: readonly PendingGuiLaunch[],
  items: readonly { id: string }[],
): readonly PendingGuiLaunch[] {
  const ids = new Set(items.map(({ id }) => id))
  return without(launches, (launch) => launch.canonicalMessageSeen || ids.has(launch.userMessageItemId ?? ''))
}

/**
 * Call before dropping a transcript to read it again. Remembers which messages it has shown the host to have.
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
