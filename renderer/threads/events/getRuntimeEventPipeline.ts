import { applyAgentStatusEvent } from '../../agents/statuses/applyAgentStatusEvent.ts'
import { appNotices } from '../../state/app/notices.ts'
import { useAppStore } from '../../state/app/store.ts'
import { storeOwnUsage } from '../../usage/snapshots/storeOwnUsage.ts'
import { scheduleHistoryEvictions } from '../history/memory/evictUnusedHistories.ts'
import { reloadThreadHistory } from '../history/hydration.ts'
import { keepUnconfirmedMessages } from '../history/unconfirmedMessages.ts'
import { forgetThreadRuntimeCaches } from '../../state/conversation/projection/projectionCache.ts'
import { historyIncludesSequence } from './appliedSequences.ts'
import { scheduleRuntimeWindowCompaction } from '../history/memory/compactThreadRuntimeWindow.ts'
import { createRuntimeEventPipeline, type RuntimeEventPipeline } from './createRuntimeEventPipeline.ts'
import type { RuntimeEventPipelineHooks } from './pipelineOptions.ts'
import { createSequenceResumeTracker } from './createSequenceResumeTracker.ts'

/**
 * Functions that the pipeline below calls for certain events. They can be set before or after it is created.
 */
export const runtimeEventPipelineHooks: RuntimeEventPipelineHooks = {}

/**
 * Recovers threads that have lost events. Must be notified when the connection to this window's own host is
 * replaced.
 */
export const sequenceResumeTracker = createSequenceResumeTracker({
  getArbitration: () => getRuntimeEventPipeline().arbitration,
  reloadThreadHistory,
  prepareClear: prepareRoomForHistory,
})

let pipeline: RuntimeEventPipeline | undefined

/** The window's only pipeline. The thread events of all hosts go through it. */
export function getRuntimeEventPipeline(): RuntimeEventPipeline {
  const hooks = runtimeEventPipelineHooks
  return (pipeline ??= createRuntimeEventPipeline({
    store: useAppStore,
    recovery: sequenceResumeTracker.strategy,
    onSequencedEvent: sequenceResumeTracker.noteSequencedSupervisorEvent,
    historyIncludesSequence,
    onItemsChanged: (threadIds) => {
      scheduleRuntimeWindowCompaction(threadIds)
      scheduleHistoryEvictions()
    },
    onAgentStatusEvent: (event) => applyAgentStatusEvent(event, { deferFirstLaunchBulk: true }),
    get routeShellEvent() {
      return hooks.routeShellEvent
    },
    onThreadOutput: (threadId, data) => hooks.onThreadOutput?.(threadId, data),
    onThreadOutputCleared: (threadId) => hooks.onThreadOutputCleared?.(threadId),
    onProviderUsage: storeOwnUsage,
    onProviderUsageAll: storeOwnUsage,
    get wrapFlush() {
      return hooks.wrapFlush
    },
    get wrapApply() {
      return hooks.wrapApply
    },
  }))
}

appNotices.threadForgotten.listen((threadId) => pipeline?.discardQueued(threadId))

/**
 * Returns a function that clears a thread for its new history. That function keeps the turns that have ended
 * since this call, because the history may be older, and the host doesn't report these turns again.
 */
function prepareRoomForHistory(threadId: string): () => boolean {
  const turns = () => useAppStore.getState().runtimeCompletedTurnsByThread[threadId] ?? []
  const earlier = new Set(turns().map(({ endedAt }) => endedAt))
  return () => {
    const { pendingLaunchProviderSwitches, clearThreadRuntimeEvents, hydrateThreadCompletedTurns } =
      useAppStore.getState()
    // Don't clear the thread while it is being moved to another agent. The new history would then be refused,
    // and the thread would stay empty.
    if (pendingLaunchProviderSwitches[threadId]) return false
    const reported = turns().filter(({ endedAt, isEstimated }) => !isEstimated && !earlier.has(endedAt))
    keepUnconfirmedMessages(threadId, () => {
      clearThreadRuntimeEvents(threadId, { keepOpenRequests: true, keepPromptIndex: true })
      forgetThreadRuntimeCaches(threadId)
    })
    hydrateThreadCompletedTurns(threadId, reported)
    return true
  }
}
