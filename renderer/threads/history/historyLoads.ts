import { createHolders } from '../../state/app/holders.ts'
import { appNotices } from '../../state/app/notices.ts'
import { forgetCompactionState } from './memory/compactionStates.ts'

/*
 * Tracks which threads have their newest history, and the reads in progress: at most one of
 * each kind per thread.
 */

export type ThreadLoad<Result = boolean> = { abort: AbortController; promise: Promise<Result> }

/** Threads whose items must stay in memory, because a view shows them. */
export const retainedHistories = createHolders()

const hydratedThreads = new Set<string>()
const newestLoads = new Map<string, ThreadLoad>()

export function isHistoryHydrated(threadId: string): boolean {
  return hydratedThreads.has(threadId)
}

export function markHistoryHydrated(threadId: string): void {
  hydratedThreads.add(threadId)
}

/**
 * Marks a thread's history as not loaded, so that the next view reads it again. Call when its items were
 * removed from memory, or may be outdated.
 */
export function forgetHistoryHydrated(threadId: string): void {
  hydratedThreads.delete(threadId)
  cancelNewestLoad(threadId)
}

export function newestLoadOf(threadId: string): ThreadLoad | undefined {
  const load = newestLoads.get(threadId)
  return load?.abort.signal.aborted ? undefined : load
}

export function cancelNewestLoad(threadId: string, except?: AbortSignal): void {
  const load = newestLoads.get(threadId)
  if (load && load.abort.signal !== except) load.abort.abort()
}

/** Registers the load before it runs, and removes it once it has settled. */
export function startNewestLoad(
  threadId: string,
  run: (abort: AbortController) => Promise<boolean>,
): Promise<boolean> {
  cancelNewestLoad(threadId)
  return startThreadLoad(newestLoads, threadId, run)
}

export function startThreadLoad<Result>(
  loads: Map<string, ThreadLoad<Result>>,
  threadId: string,
  run: (abort: AbortController) => Promise<Result>,
): Promise<Result> {
  const abort = new AbortController()
  const load = { abort, promise: Promise.resolve().then(() => run(abort)) }
  load.promise = load.promise.finally(() => {
    if (loads.get(threadId) === load) loads.delete(threadId)
  })
  loads.set(threadId, load)
  return load.promise
}

appNotices.threadForgotten.listen((threadId) => {
  forgetHistoryHydrated(threadId)
  forgetCompactionState(threadId)
})
