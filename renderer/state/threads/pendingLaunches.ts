import type { RuntimeItem } from '../conversation/items/types.ts'
import type { Slice } from '../app/slice.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'

/*
 * Between sending a message and the host's first report of the turn, the host's rows are older than what the user
 * sees: they still call the thread idle. Every message on its way is noted here, and while one is, such rows don't
 * touch the thread's live state.
 */

/** One message on its way to the agent of a `gui` thread. */
export type PendingGuiLaunch = {
  id: number
  /** The item that shows the message before the host does. */
  userMessageItemId?: string
  /** The host has been seen to hold the message. */
  canonicalMessageSeen: boolean
}

export type PendingLaunchActions = {
  /** Call before sending; the answer releases the hold, once. Most holds end by the host's own reports. */
  holdPendingInput: (threadId: string) => () => void
  /** Tells which item shows the message sent last, so that the host's copy of it can be recognised. */
  noteOptimisticUserMessage: (threadId: string, userMessageItemId: string) => void
  /** Ends all holds of a thread: the host has taken over. */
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

/** The thread's messages on their way, oldest first. */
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

/** Without the messages that a complete history of the thread has, or had when it was read before. */
export function unconfirmedLaunches(
  launches: readonly PendingGuiLaunch[],
  items: readonly { id: string }[],
): readonly PendingGuiLaunch[] {
  const ids = new Set(items.map(({ id }) => id))
  return without(launches, (launch) => launch.canonicalMessageSeen || ids.has(launch.userMessageItemId ?? ''))
}

/** A transcript that is dropped to be read again takes the proof along that the host had a message. */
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
