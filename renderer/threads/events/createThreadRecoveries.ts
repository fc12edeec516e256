import type { RuntimeHydrationStatus } from '../../state/conversation/items/types.ts'
import { createRecoveryRetryScheduler } from './createRecoveryRetryScheduler.ts'
import type { RuntimeEventQueue } from './RuntimeEventQueue.ts'

/** How threads that lost events are brought back in step. Each operation answers whether it succeeded. */
export type RecoveryStrategy = {
  preservesOpenRequests: boolean
  preservesTranscript: boolean
  /** `resume` lets the threads' events go on, once their history is there. */
  recoverFromQueueOverflow: (threadIds: readonly string[], resume: () => void) => RecoveryResult
  recoverFromThreadReset: (threadId: string, resume: () => void) => RecoveryResult
}
/** Only false means failure. A plain value stands for a strategy with nothing to wait for. */
type RecoveryResult = Promise<unknown> | boolean | undefined

export type ThreadRecoveries = {
  isRecovering: (threadId: string) => boolean
  /** The thread's recovery goes on, but must not count: something came in that it can't have seen. */
  invalidate: (threadId: string) => void
  invalidateAll: () => void
  /** Reads the thread's history again. One that is under way is repeated only if it fails. */
  recover: (threadId: string) => void
  recoverFromOverflow: (threadIds: readonly string[]) => void
  recoverFromReset: (threadId: string) => void
  /** Somebody else brought the threads in step. */
  noteBaselines: (threadIds: Iterable<string>) => void
  clear: () => void
}

/** Runs at most one recovery per thread, and repeats failed ones after longer and longer pauses. */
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
  /** They had a new reason to recover meanwhile: the connection is back, for instance. */
  const askedAgain = new Set<string>()
  const retries = createRecoveryRetryScheduler(options.retryDelaysMs, startRecovery)
  /** Results of an older epoch come from before the pipeline was cleared. */
  let epoch = 0

  function recover(threadId: string) {
    if (recovering.has(threadId)) {
      askedAgain.add(threadId)
      return
    }
    // Failures of before say nothing about this one.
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
      // The read that failed has said so; as long as there is another try, that would only alarm people.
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
      // A recovery that is under way may have read what the thread was before: the next one follows it at once.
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
