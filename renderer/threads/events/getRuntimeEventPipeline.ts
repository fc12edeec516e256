import { applyAgentStatusEvent } from '../../agents/statuses/applyAgentStatusEvent.ts'
import { appNotices } from '../../state/app/notices.ts'
import { useAppStore } from '../../state/app/store.ts'
import { takeOwnUsage } from '../../usage/snapshots/takeOwnUsage.ts'
import { scheduleHistoryEvictions } from '../history/memory/evictUnusedHistories.ts'
import { reloadThreadHistory } from '../history/hydration.ts'
import { keepUnconfirmedMessages } from '../history/unconfirmedMessages.ts'
import { forgetThreadRuntimeCaches } from '../../state/conversation/projection/projectionCache.ts'
import { historyIncludesSequence } from './appliedSequences.ts'
import { scheduleRuntimeWindowCompaction } from '../history/memory/compactThreadRuntimeWindow.ts'
import { createRuntimeEventPipeline, type RuntimeEventPipeline } from './createRuntimeEventPipeline.ts'
import type { RuntimeEventPipelineHooks } from './pipelineOptions.ts'
import { createSequenceResumeTracker } from './createSequenceResumeTracker.ts'

/** Whoever wants these events puts a function here, before or after the pipeline exists. */
export const runtimeEventPipelineHooks: RuntimeEventPipelineHooks = {}

/** Tell it when the connection of this window's own host was replaced. */
export const sequenceResumeTracker = createSequenceResumeTracker({
  getArbitration: () => getRuntimeEventPipeline().arbitration,
  reloadThreadHistory,
  clearThread: makeRoomForHistory,
})

let pipeline: RuntimeEventPipeline | undefined

/** The window has one; every event of every host goes through it. */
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
    onProviderUsage: takeOwnUsage,
    onProviderUsageAll: takeOwnUsage,
    get wrapFlush() {
      return hooks.wrapFlush
    },
    get wrapApply() {
      return hooks.wrapApply
    },
  }))
}

appNotices.threadForgotten.listen((threadId) => pipeline?.discardQueued(threadId))

/** False when the thread is on its way to another agent: its history would be refused, and the thread left empty. */
function makeRoomForHistory(threadId: string): boolean {
  const { pendingLaunchProviderSwitches, clearThreadRuntimeEvents } = useAppStore.getState()
  if (pendingLaunchProviderSwitches[threadId]) return false
  keepUnconfirmedMessages(threadId, () => {
    clearThreadRuntimeEvents(threadId, { keepOpenRequests: true, keepPromptIndex: true })
    forgetThreadRuntimeCaches(threadId)
  })
  return true
}
