/*
 * Maps each host event, by its type, to calls on the app store, the follow-up queue store or the
 * callbacks in `options`. The pipeline's `dispatch` calls the returned function after it has
 * flushed the thread's queued events, so the store normally has these before a state change, reset
 * or exit. State events also go to `onThreadStateApplied`, which lets the pipeline repeat them
 * once delayed events were applied. A reset touches the queue, the store and the caches before it
 * starts a recovery.
 */
import type { HostEvent, HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import { noteSteerReport, useFollowUpQueueStore } from '../../state/threads/followUpQueue.ts'
import { forgetThreadRuntimeCaches } from '../../state/conversation/projection/projectionCache.ts'
import type { ThreadRecoveries } from './createThreadRecoveries.ts'
import type { HostEventSideEffects, RuntimeEventPipelineOptions } from './pipelineOptions.ts'
import type { RuntimeEventQueue } from './RuntimeEventQueue.ts'

/**
 * Routes the host's events about threads, agents and usage limits to the code that handles them. Events
 * within a conversation are handled elsewhere.
 */
export function createHostEventRouter(
  options: RuntimeEventPipelineOptions,
  queue: RuntimeEventQueue,
  recoveries: ThreadRecoveries,
  onThreadStateApplied: (event: HostEventOf<'thread-state'>) => void,
): (event: HostEvent, sideEffects: HostEventSideEffects) => void {
  const { store, recovery: strategy } = options

  return function applyHostEvent(event, sideEffects) {
    switch (event.type) {
      case 'thread-state':
        // Without a normalizer, or if it returns nothing, the event is applied as the host sent
        // it.
        return applyThreadState(options.normalizeThreadState?.(event) ?? event, sideEffects)
      case 'thread-reset':
        return resetThread(event.threadId, sideEffects)
      case 'thread-exited':
        return endSession(event, sideEffects)
      case 'thread-follow-up-queue':
        return useFollowUpQueueStore.getState().setQueue(event.threadId, event.queue)
      case 'thread-pending-steer':
        noteSteerReport(event.threadId)
        return store.getState().setPendingSteer(event.threadId, event.pending)
      case 'agent-detected':
      case 'agent-status-updated':
      case 'windows-agent-statuses':
      case 'wsl-agent-statuses':
        return options.onAgentStatusEvent?.(event)
      case 'provider-usage':
        return options.onProviderUsage?.(event)
      case 'provider-usage-all':
        return options.onProviderUsageAll?.(event)
      default:
        // All other events are handled by separate listeners.
        return undefined
    }
  }

  function applyThreadState(event: HostEventOf<'thread-state'>, { onThreadState }: HostEventSideEffects) {
    const { threadId, status, agentKind, forceCloseActiveTurn } = event
    const { threads, settlePendingLaunch, updateThreadRuntime, reconcileStaleSubAgents } = store.getState()
    // Looked up before the update below, so that `onThreadState` can compare the new status with
    // the thread as it was. It is undefined if the store doesn't know the thread.
    const oldThread = threads.find(({ id }) => id === threadId)
    // A plain `idle` or `launching` report doesn't settle a pending launch. An `idle` report with
    // `forceCloseActiveTurn` does, and so does `working`.
    const hasTakenOver = (status !== 'idle' && status !== 'launching') || forceCloseActiveTurn
    // A report that names a different agent than the stored thread leaves the pending launch
    // alone. One that names no agent counts as a match.
    if (hasTakenOver && (!agentKind || agentKind === oldThread?.agentKind)) settlePendingLaunch(threadId)
    updateThreadRuntime(threadId, event)
    onThreadStateApplied(event)
    if (status === 'inactive') reconcileStaleSubAgents(threadId, { sessionEnded: true })
    else if (status === 'error') reconcileStaleSubAgents(threadId)
    onThreadState?.({ threadId, status, oldThread })
  }

  /**
   * Handles the host's report that it has reset a thread. Discards the thread's queued events and cached
   * data.
   */
  function resetThread(threadId: string, { onThreadReset }: HostEventSideEffects) {
    queue.discard(threadId)
    // Blocking must follow the discard. Events that arrive from now on are queued, but stay there
    // until the thread is resumed.
    if (strategy.preservesTranscript) queue.block(threadId)
    const { clearThreadRuntimeEvents, clearAllPendingSteer } = store.getState()
    clearThreadRuntimeEvents(threadId, { keepTranscript: strategy.preservesTranscript })
    clearAllPendingSteer(threadId)
    forgetThreadRuntimeCaches(threadId)
    onThreadReset?.(threadId)
    // Comes last, so that the recovery starts from a cleared thread and nothing above can erase
    // what it brings in.
    recoveries.recoverFromReset(threadId)
  }

  function endSession(
    { threadId, exitCode }: HostEventOf<'thread-exited'>,
    { onThreadExited }: HostEventSideEffects,
  ) {
    const { markThreadExited, reconcileStaleSubAgents, clearAllPendingSteer } = store.getState()
    markThreadExited(threadId)
    reconcileStaleSubAgents(threadId, { sessionEnded: true })
    clearAllPendingSteer(threadId)
    onThreadExited?.({ threadId, exitCode })
  }
}
