import type { RuntimeItem } from '../conversation/items/types.ts'

/*
 * Between sending a message and the host's first report of the turn, the host's rows are older than what the user
 * sees: they still call the thread idle. Every message on its way is noted here, and while one is, such rows don't
 * touch the thread's live state. A window has one set of notes, whatever store it fills.
 */

/** One message on its way to the agent of a `gui` thread. */
export type PendingGuiLaunch = {
  /** The item that shows the message before the host does. */
  userMessageItemId?: string
  /** The host has been seen to hold the message. */
  canonicalMessageSeen: boolean
}

const launchesByThread = new Map<string, Set<PendingGuiLaunch>>()
const interruptedTurnStatements = new Map<string, number>()

/** Call before sending; the answer releases the hold, once. Most holds end by the host's own reports. */
export function holdPendingInput(threadId: string): () => void {
  const launch: PendingGuiLaunch = { canonicalMessageSeen: false }
  const launches = launchesByThread.get(threadId) ?? new Set()
  launchesByThread.set(threadId, launches.add(launch))
  return () => settleLaunches(threadId, [launch])
}

/** Tells which item shows the message sent last, so that the host's copy of it can be recognised. */
export function noteOptimisticUserMessage(threadId: string, userMessageItemId: string): void {
  const latest = [...pendingGuiLaunches(threadId)].at(-1)
  if (latest) latest.userMessageItemId = userMessageItemId
}

/** The thread's messages on their way, oldest first. */
export function pendingGuiLaunches(threadId: string): ReadonlySet<PendingGuiLaunch> {
  return launchesByThread.get(threadId) ?? noLaunches
}

const noLaunches: ReadonlySet<PendingGuiLaunch> = new Set()

/** Ends some of a thread's holds, or all of them: the host has taken over. */
export function settlePendingLaunch(threadId: string): void {
  launchesByThread.delete(threadId)
}

export function settleLaunches(threadId: string, settled: Iterable<PendingGuiLaunch>): void {
  const launches = launchesByThread.get(threadId)
  if (!launches) return
  for (const launch of settled) launches.delete(launch)
  if (launches.size === 0) launchesByThread.delete(threadId)
}

/** A transcript that is dropped to be read again takes the proof along that the host had a message. */
export function noteClearedTranscript(threadId: string, items: Record<string, RuntimeItem>): void {
  for (const launch of pendingGuiLaunches(threadId)) {
    const item = launch.userMessageItemId && items[launch.userMessageItemId]
    if (item && !item.observedLive) launch.canonicalMessageSeen = true
  }
}

/**
 * How often somebody has stated whether the thread's turn was interrupted. A send that fails restores its old
 * statement only if nobody made a newer one.
 */
export function interruptedTurnStatementCount(threadId: string): number {
  return interruptedTurnStatements.get(threadId) ?? 0
}

export function noteInterruptedTurnStatement(threadId: string): void {
  interruptedTurnStatements.set(threadId, interruptedTurnStatementCount(threadId) + 1)
}

/** The thread is gone. */
export function forgetLaunchTracking(threadId: string): void {
  launchesByThread.delete(threadId)
  interruptedTurnStatements.delete(threadId)
}
