/*
 * Sorts incoming host events into two paths: conversation events go through a queue, and the
 * others go to the host event router after the thread's queue was flushed. The flush schedule
 * drains the queue in passes, and each pass updates the store first and then records which host
 * messages were applied. Lost events, found through overflows, omissions or truncations, lead to a
 * recovery. A thread's events can be kept waiting in two ways: the queue blocks them, or a holder
 * keeps them back during a history read.
 */
import type { HostEvent } from '../../contracts/records/hosts/hostEvent.ts'
import type { RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import { omittedRuntimeThreadsOf } from '../../runtime/omittedRuntimeThreads.ts'
import { createHolders } from '../../state/app/holders.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { FLUSH_BUDGET_MS, RECOVERY_RETRY_DELAYS_MS } from '../limits.ts'
import { forgetThreadRuntimeCaches } from '../../state/conversation/projection/projectionCache.ts'
import {
  abandonPartlyAppliedMessage,
  currentThreadSequence,
  noteAppliedBatches,
  noteAppliedMessages,
} from './appliedSequences.ts'
import { createAwaitedSequences } from './createAwaitedSequences.ts'
import { createFlushSchedule, type ThreadFilter } from './createFlushSchedule.ts'
import { createHostEventRouter } from './createHostEventRouter.ts'
import { createStateCatchUp } from './createStateCatchUp.ts'
import { createThreadRecoveries } from './createThreadRecoveries.ts'
import { supervisorEventToBatches } from './parseRuntimeEventMessage.ts'
import type {
  DispatchOptions,
  EnqueueBatchesOptions,
  RuntimeEventPipelineOptions,
} from './pipelineOptions.ts'
import {
  drainRuntimeQueueBudgeted,
  RuntimeEventQueue,
  type DrainStatistics,
  type SequenceArbitration,
} from './RuntimeEventQueue.ts'
import { takeTruncations } from './takeTruncations.ts'

export type RuntimeEventPipeline = ReturnType<typeof createRuntimeEventPipeline>

/**
 * Brings the hosts' events about threads into the store. Events within conversations are queued and applied
 * in short passes. Requests to the user skip the queue. A thread that has lost events is recovered from its
 * host.
 */
export function createRuntimeEventPipeline(options: RuntimeEventPipelineOptions) {
  const { store, recovery: strategy } = options
  const queue = new RuntimeEventQueue(options.queueLimits)
  const heldThreads = createHolders()
  const isReleased: ThreadFilter = (threadId) => !heldThreads.has(threadId)
  const { reschedule, clear: clearSchedule } = createFlushSchedule({
    // Held threads must be left out. Their events can't be drained, so the schedule would
    // otherwise request one frame or timer after another without any progress.
    waitingThreads: () => queue.threadIds().filter(isReleased),
    // Browsers pause animation frames in hidden pages, so no thread counts as visible there and
    // the timer applies the events instead.
    isVisible: (threadId) => !document.hidden && shownPanes(store.getState().view).includes(threadId),
    flush: (mayDrain) => flush(mayDrain, FLUSH_BUDGET_MS),
  })
  // The recoveries and the awaited sequences need each other. The callbacks here may use
  // `awaitedSequences` only because they run later: calling one while this object is being created
  // would throw. The reverse order is impossible, since `recoveries.isRecovering` is read
  // immediately below.
  const recoveries = createThreadRecoveries({
    queue,
    strategy,
    retryDelaysMs: options.recoveryRetryDelaysMs ?? RECOVERY_RETRY_DELAYS_MS,
    setHydrationStatus: (threadId, status) => store.getState().setRuntimeHydrationStatus(threadId, status),
    hydrationStatus: (threadId) => store.getState().runtimeHydrationStatus[threadId],
    onStart: (threadId) => {
      // Must happen before the history is requested, because it decides whether a read of only the
      // changes is still allowed.
      abandonPartlyAppliedMessage(threadId)
      awaitedSequences.noteRecoveryStart(threadId)
    },
    onRecovered: (threadId) => awaitedSequences.noteRecovered(threadId),
    reschedule,
  })
  const awaitedSequences = createAwaitedSequences({
    appliedSequence: (threadId) => currentThreadSequence(store.getState().threads, threadId),
    isRecovering: recoveries.isRecovering,
    recover: recoveries.recover,
  })
  const states = createStateCatchUp(store, (threadId) => queue.has(threadId))
  const applyHostEvent = createHostEventRouter(options, queue, recoveries, states.note)
  let stopScheduling: (() => void) | undefined

  /** Applies queued events for a limited time. Returns whether events are left that may be applied. */
  function flush(mayDrain: ThreadFilter, budgetMs: number): boolean {
    // Handed to `wrapFlush` before the run and filled in by it, so the numbers are valid only
    // after `run` has returned.
    const statistics: DrainStatistics = { drainedThreads: 0, drainedEvents: 0 }
    let hasMore = false
    const run = () => {
      // Checks the holders here as well, so that `flushSync` can't release the events of a thread
      // whose history is being read.
      const isDue: ThreadFilter = (threadId) => isReleased(threadId) && mayDrain(threadId)
      const result = drainRuntimeQueueBudgeted(queue, isDue, applyPass, budgetMs)
      statistics.drainedThreads = result.drainedThreads
      statistics.drainedEvents = result.drainedEvents
      hasMore = result.hasMore
    }
    if (options.wrapFlush) options.wrapFlush(run, statistics)
    else run()
    return hasMore
  }

  function applyPass(batches: RuntimeEventBatch[], pass: DrainStatistics) {
    // Both values are taken before the update. `itemsBefore` is compared by reference below, which
    // relies on the store replacing the map when an item changes.
    const { threads: threadMetadata, runtimeItemsByIdByThread: itemsBefore } = store.getState()
    const apply = () => store.getState().applyRuntimeEventBatches(batches)
    if (options.wrapApply) options.wrapApply(apply, pass)
    else apply()
    // Needs the very batch objects that the queue returned. Their marks are looked up by identity,
    // so copies would be skipped silently.
    noteAppliedBatches(batches, threadMetadata)
    const threadIds = batches.map(({ threadId }) => threadId)
    if (store.getState().runtimeItemsByIdByThread !== itemsBefore) options.onItemsChanged?.(threadIds)
    // A state can overtake older events if these were held or blocked when it arrived. It is
    // repeated after them, so that a late `turn.started` doesn't leave an idle thread working.
    threadIds.forEach(states.repeat)
    options.afterApply?.(batches, { ...pass, threadMetadata })
  }

  function flushSync(threadId: string) {
    if (!queue.has(threadId)) return
    // The infinite budget also lifts the limit of 512 events, so a single pass empties the
    // thread's queue unless the thread is held or blocked.
    flush((id) => id === threadId, Infinity)
    reschedule()
  }

  function enqueueRuntimeBatches(
    incoming: readonly RuntimeEventBatch[],
    message: EnqueueBatchesOptions = {},
  ) {
    const { omittedRuntimeThreadIds = [], rendererSequence: sequence, sequenceSpace = 'ipc' } = message
    // Separates truncation reports from the events to apply. A message without a sequence number
    // can't be compared with the loaded history, so the first test is false for it. The threads in
    // `unloaded` are recovered at the end.
    const { batches, unloaded } = takeTruncations(
      incoming,
      (threadId) => sequence !== undefined && options.historyIncludesSequence?.(threadId, sequence) === true,
      (threadId, itemId) => store.getState().runtimeItemIdsByThread[threadId]?.includes(itemId) === true,
    )
    try {
      // Comes before the check for an empty message, because a message may consist only of
      // omissions.
      for (const threadId of omittedRuntimeThreadIds) awaitedSequences.noteOmission(threadId, sequence)
      if (batches.length === 0) return
      if (sequence !== undefined) {
        for (const { threadId, events } of batches) {
          const event: HostEvent = { type: 'thread-runtime-events', threadId, events: [...events] }
          options.onSequencedEvent?.(event, sequence, sequenceSpace)
        }
      }
      // Even with immediate delivery, batches of held or blocked threads come back from `applyNow`
      // and are queued like all others.
      const waiting = message.deliverRuntimeEventsImmediately ? applyNow(batches, message) : batches
      const overflowed = new Set<string>()
      // Overflows are collected in a set, so a thread with several batches in the message is
      // cleared and recovered only once.
      for (const batch of waiting) if (!enqueue(batch, message)) overflowed.add(batch.threadId)
      if (overflowed.size > 0) recoverOverflowed([...overflowed])
      reschedule()
    } finally {
      // Runs in `finally`, so that neither the early return nor an error above prevents the
      // recovery. A read that is already in progress is invalidated instead of starting a second
      // one.
      for (const threadId of unloaded) {
        if (recoveries.isRecovering(threadId)) recoveries.invalidate(threadId)
        else recoveries.recover(threadId)
      }
    }
  }

  /** Queues a thread's events. Returns false if the thread has lost events and no recovery is in progress. */
  function enqueue({ threadId, events }: RuntimeEventBatch, message: EnqueueBatchesOptions): boolean {
    const requests = events.filter(isRequestEvent)
    // Questions overtake the thread's queued events, even if the thread is blocked or held. The
    // remaining events keep their order. If none remain, the queue accepts the empty list without
    // storing anything.
    if (requests.length > 0) store.getState().applyRuntimeEvents(threadId, requests)
    const others = requests.length > 0 ? events.filter((event) => !isRequestEvent(event)) : events
    const { overflowed } = queue.enqueue(threadId, others, {
      sequence: message.rendererSequence,
      space: message.sequenceSpace,
      transcriptComplete: !message.omittedRuntimeThreadIds?.includes(threadId),
    })
    // On overflow, the queue has already dropped the thread's events and blocked it. If a recovery
    // is running, only its read is invalidated, and the result is true so that the caller doesn't
    // clear the thread and start another one.
    if (overflowed && !recoveries.isRecovering(threadId)) return false
    if (overflowed) recoveries.invalidate(threadId)
    return true
  }

  function recoverOverflowed(threadIds: readonly string[]) {
    const { clearThreadRuntimeEvents, clearAllPendingSteer } = store.getState()
    for (const threadId of threadIds) {
      // A strategy that preserves the transcript leaves the shown items in place until the history
      // arrives. Otherwise they are cleared, because events are now missing after them.
      if (!strategy.preservesTranscript) {
        clearThreadRuntimeEvents(threadId, { keepOpenRequests: strategy.preservesOpenRequests })
      }
      clearAllPendingSteer(threadId)
      forgetThreadRuntimeCaches(threadId)
    }
    recoveries.recoverFromOverflow(threadIds)
  }

  /**
   * Applies events without waiting for the next pass, after those that are already queued for the same
   * threads. Returns the batches that can't be applied yet.
   */
  function applyNow(batches: readonly RuntimeEventBatch[], message: EnqueueBatchesOptions) {
    const mustWait = ({ threadId }: RuntimeEventBatch) =>
      queue.blockedThreads.has(threadId) || !isReleased(threadId)
    const ready = batches.filter((batch) => !mustWait(batch))
    // These threads are neither held nor blocked, so this empties their queues. Without it, the
    // new events would be applied before older ones.
    for (const { threadId } of ready) flushSync(threadId)
    // Read after the flushes, which may have changed the store.
    const { threads, applyRuntimeEventBatches } = store.getState()
    applyRuntimeEventBatches(ready.map(({ threadId, events }) => ({ threadId, events: [...events] })))
    const { rendererSequence, sequenceSpace = 'ipc', omittedRuntimeThreadIds = [] } = message
    for (const batch of ready) {
      // These batches never passed through the queue and thus have no stored marks. Each message
      // is applied whole, so there is no split to record.
      const marks = {
        sequences: rendererSequence === undefined ? {} : { [sequenceSpace]: rendererSequence },
        hasUnsequenced: rendererSequence === undefined,
        transcriptComplete: !omittedRuntimeThreadIds.includes(batch.threadId),
      }
      noteAppliedMessages(batch, marks, threads)
    }
    options.onItemsChanged?.(ready.map(({ threadId }) => threadId))
    return batches.filter(mustWait)
  }

  function discardThroughSequence(threadId: string, sequence: number, space?: EventSpace) {
    queue.discardThroughSequence(threadId, sequence, space)
    states.forgetSettled(threadId)
  }

  /**
   * Holds back a thread's events while its history is being read. Otherwise, events that the history contains
   * would be applied twice, and events for items that arrive with it would be lost. The returned function
   * releases the events, and drops those up to `coveredSequence`, which the history contains.
   */
  function holdThread(threadId: string): (coveredSequence?: number) => void {
    const letGo = heldThreads.hold(threadId)
    return (coveredSequence) => {
      letGo()
      // History numbers can only be compared with those of the host's own socket. With
      // `coveredSequence` 40, queued `loopback` events 38 and 40 are dropped, while 41, unnumbered
      // events and all `ipc` events stay. This must precede `reschedule`, or covered events could
      // be applied again.
      if (coveredSequence !== undefined) discardThroughSequence(threadId, coveredSequence, 'loopback')
      // If event 45 was omitted and the history reaches only 40, the thread may need another
      // recovery. If it reaches 45, the wait is over.
      awaitedSequences.check(threadId, coveredSequence)
      reschedule()
    }
  }

  function dispatch(
    event: HostEvent,
    sequence?: number,
    { sequenceSpace, sideEffects = {} }: DispatchOptions = {},
  ) {
    if (sequence !== undefined) options.onSequencedEvent?.(event, sequence, sequenceSpace ?? 'ipc')
    // Events without a thread get an empty id, for which `flushSync` finds nothing queued.
    const threadId = 'threadId' in event && typeof event.threadId === 'string' ? event.threadId : ''
    // Shell events end here if a route for them exists, and never reach the queue or the router.
    if (threadId.startsWith('shell:') && options.routeShellEvent) return options.routeShellEvent(event)

    switch (event.type) {
      case 'thread-runtime-event':
      case 'thread-runtime-events':
      case 'thread-runtime-events-multi':
        return enqueueRuntimeBatches(supervisorEventToBatches(event), {
          omittedRuntimeThreadIds: omittedRuntimeThreadsOf(event),
          rendererSequence: sequence,
          sequenceSpace,
        })
      case 'thread-output':
        options.onThreadOutput?.(event.threadId, event.data)
        break
      // Only the output is cleared here. The router handles the rest of a reset further down.
      case 'thread-reset':
      case 'thread-scrollback-resync':
        options.onThreadOutputCleared?.(event.threadId)
        break
      default:
    }
    // Some of the thread's earlier events may still be queued. Apply them before this one.
    flushSync(threadId)
    // Events of a held or blocked thread are still queued at this point. `states` makes up for
    // that when they are applied later.
    applyHostEvent(event, sideEffects)
  }

  return {
    enqueueRuntimeBatches,
    dispatch,
    /** Applies the thread's queued events now, unless they are held back for a history read. */
    flushSync,
    discardQueued(threadId: string) {
      queue.discard(threadId)
      states.forgetSettled(threadId)
    },
    holdThread,
    recoverRuntimeHistory: recoveries.recover,
    /**
     * Releases the events that were waiting for the threads' histories to be read again. Call when other code
     * has done that.
     */
    noteAuthoritativeBaselines: recoveries.noteBaselines,
    invalidateInFlightRecoveries: recoveries.invalidateAll,

    /**
     * Updates the schedule of queued events when the user switches views or returns to the page, because
     * visible threads are updated sooner. Returns a function that stops this.
     */
    installScheduling() {
      // A second call returns the same stop function, so there is never more than one
      // subscription, and the first stop ends scheduling for all callers.
      if (stopScheduling) return stopScheduling
      const stopStore = store.subscribe((state, previous) => {
        if (state.view !== previous.view) reschedule()
      })
      document.addEventListener('visibilitychange', reschedule)
      stopScheduling = () => {
        stopStore()
        document.removeEventListener('visibilitychange', reschedule)
        stopScheduling = undefined
      }
      return stopScheduling
    },

    // Also removes the listeners, so `installScheduling` must be called again if the pipeline is
    // used afterwards.
    clear() {
      stopScheduling?.()
      clearSchedule()
      queue.clear()
      recoveries.clear()
      awaitedSequences.clear()
      states.clear()
    },

    arbitration: {
      hasUnsequenced: (threadId) => queue.hasUnsequenced(threadId),
      discardThroughSequence,
    } satisfies SequenceArbitration,
    getDiagnostics: () => queue.getDiagnostics(),
  }
}

function isRequestEvent({ type }: RuntimeEvent): boolean {
  // Both types have to skip the queue together. If only resolutions did, one could be applied
  // before the request it resolves, and if only openings did, an answered question would stay open
  // until the queue is drained.
  return type === 'request.opened' || type === 'request.resolved'
}
