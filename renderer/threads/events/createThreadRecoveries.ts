import type { RuntimeHydrationStatus } from '../../state/conversation/items/types.ts'
import { createRecoveryRetryScheduler } from './createRecoveryRetryScheduler.ts'
import type { RuntimeEventQueue } from './RuntimeEventQueue.ts'

/** How threads that have lost events are recovered. Each method returns whether it succeeded. */
export type RecoveryStrategy = {
  preservesOpenRequests: boolean
  preservesTranscript: boolean
  /**
   * Reads the threads' histories again. Call `resume` once they are installed, to release the threads' queued
   * events.
   */
  recoverFromQueueOverflow: (threadIds: readonly string[], resume: () => void) => RecoveryResult
  recoverFromThreadReset: (threadId: string, resume: () => void) => RecoveryResult
}
/**
 * A recovery has failed only if its promise rejects or resolves to false. A plain value comes from a strategy
 * that needn't wait, and always counts as success.
 */
type RecoveryResult = Promise<unknown> | boolean | undefined

export type ThreadRecoveries = {
  isRecovering: (threadId: string) => boolean
  /**
   * Keeps the running recovery from counting as successful. Call when something has arrived that the recovery
   * may not contain.
   */
  invalidate: (threadId: string) => void
  invalidateAll: () => void
  /** Reads the thread's history again. If a recovery is already running, it is repeated only if it fails. */
  recover: (threadId: string) => void
  recoverFromOverflow: (threadIds: readonly string[]) => void
  recoverFromReset: (threadId: string) => void
  /**
   * Releases the waiting events of these threads. Call when other code has brought the threads up to date.
   */
  noteBaselines: (threadIds: Iterable<string>) => void
  clear: () => void
}

/** Runs at most one recovery per thread, and retries failed ones with increasing delays. */
export function createThreadRecoveries(options: {
  queue: RuntimeEventQueue
  strategy: RecoveryStrategy
  retryDelaysMs: readonly number[]
  setHydrationStatus: (threadId: string, status: RuntimeHydrationStatus | null) => void
  hydrationStatus: (threadId: string) => RuntimeHydrationStatus | undefined
  onStart: (threadId: string) => void
  onRecovered: (threadId: string) => void
  reschedule: () => void
}): ThreadRecoveries {
  const { queue, strategy, setHydrationStatus, reschedule } = options
  const recovering = new Set<string>()
  const invalidated = new Set<string>()
  /** Threads that got a new reason to recover during a recovery, such as a restored connection. */
  const askedAgain = new Set<string>()
  const retries = createRecoveryRetryScheduler(options.retryDelaysMs, startRecovery)
  /** Incremented by `clear`, so that results of earlier recoveries are ignored. */
  let epoch = 0

  function recover(threadId: string) {
    if (recovering.has(threadId)) {
      askedAgain.add(threadId)
      return
    }
    // Earlier failures don't count towards the retries of this recovery.
    retries.reset(threadId)
    startRecovery(threadId)
  }

  function startRecovery(threadId: string) {
    if (recovering.has(threadId)) return
    setHydrationStatus(threadId, 'pending')
    queue.block(threadId)
    recoverFromOverflow([threadId])
  }

  function recoverFromOverflow(threadIds: readonly string[]) {
    run(threadIds, (resume) => {
      const result = strategy.recoverFromQueueOverflow(threadIds, resume)
      if (!(result instanceof Promise)) resume()
      return result
    })
  }

  function run(threadIds: readonly string[], start: (resume: () => void) => RecoveryResult) {
    const startedIn = epoch
    const isValid = () => !threadIds.some((threadId) => invalidated.has(threadId))
    const resume = () => {
      if (!isValid()) return
      for (const threadId of threadIds) queue.resume(threadId)
      reschedule()
    }
    const settle = (hasSucceeded: boolean) => {
      if (epoch !== startedIn) return
      const isSuccess = hasSucceeded && isValid()
      if (isSuccess) resume()
      for (const threadId of threadIds) finish(threadId, isSuccess)
      reschedule()
    }

    for (const threadId of threadIds) {
      recovering.add(threadId)
      options.onStart(threadId)
    }
    const result = start(resume)
    if (result instanceof Promise) {
      result.then(
        (answer) => settle(answer !== false),
        () => settle(false),
      )
    } else {
      for (const threadId of threadIds) finish(threadId, true)
      reschedule()
    }
  }

  function finish(threadId: string, hasSucceeded: boolean) {
    recovering.delete(threadId)
    invalidated.delete(threadId)
    const isAskedAgain = askedAgain.delete(threadId)
    if (hasSucceeded) {
      retries.reset(threadId)
      setHydrationStatus(threadId, null)
      options.onRecovered(threadId)
    } else if (isAskedAgain) {
      recover(threadId)
    } else {
      // The failed read has already set the status to failed. Set it back to pending while retries are left,
      // so that the user isn't alarmed too early.
      setHydrationStatus(threadId, retries.schedule(threadId) ? 'pending' : 'failed')
    }
  }

  const invalidate = (threadId: string) => {
    if (recovering.has(threadId)) invalidated.add(threadId)
  }

  return {
    isRecovering: (threadId) => recovering.has(threadId),
    invalidate,
    invalidateAll: () => recovering.forEach(invalidate),
    recover,
    recoverFromOverflow,
    recoverFromReset: (threadId) => {
      // The running recovery may have read the thread before it was reset, so recover the thread again right
      // afterwards.
      if (recovering.has(threadId)) {
        invalidate(threadId)
        return recover(threadId)
      }
      retries.reset(threadId)
      run([threadId], (resume) => strategy.recoverFromThreadReset(threadId, resume))
    },
    noteBaselines(threadIds) {
      for (const threadId of threadIds) {
        if (recovering.has(threadId)) continue
        retries.reset(threadId)
        queue.resume(threadId)
        if (options.hydrationStatus(threadId) === 'failed') setHydrationStatus(threadId, null)
      }
      reschedule()
    },
    clear() {
      epoch++
      recovering.clear()
      invalidated.clear()
      askedAgain.clear()
      retries.clear()
    },
  }
}
