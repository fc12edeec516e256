import type { AgentStatusEvent } from '../../agents/statuses/applyAgentStatusEvent.ts'
import type { StoreApi } from 'zustand'
import type { HostEvent, HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import type { RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import type { AppState } from '../../state/app/types.ts'
import type { RecoveryStrategy } from './createThreadRecoveries.ts'
import type { DrainStatistics, QueueLimits } from './RuntimeEventQueue.ts'

/** Handlers for events that the pipeline only forwards, and wrappers that measure its work. */
export type RuntimeEventPipelineHooks = {
  /** Receives all events of plain terminals, which aren't threads. */
  routeShellEvent?: (event: HostEvent) => void
  onThreadOutput?: (threadId: string, data: string) => void
  /** Called when the earlier output of the thread's terminal is no longer valid. */
  onThreadOutputCleared?: (threadId: string) => void
  /**
   * `wrapFlush` and `wrapApply` can measure the given function, and must call it exactly once. `statistics`
   * is filled in when it returns.
   */
  wrapFlush?: (flush: () => void, statistics: Readonly<DrainStatistics>) => void
  wrapApply?: (apply: () => void, statistics: Readonly<DrainStatistics>) => void
}

export type RuntimeEventPipelineOptions = RuntimeEventPipelineHooks & {
  store: Pick<StoreApi<AppState>, 'getState' | 'subscribe'>
  recovery: RecoveryStrategy
  queueLimits?: QueueLimits
  recoveryRetryDelaysMs?: readonly number[]
  onSequencedEvent?: (event: HostEvent, sequence: number, space: EventSpace) => void
  onAgentStatusEvent?: (event: AgentStatusEvent) => void
  onProviderUsage?: (event: HostEventOf<'provider-usage'>) => void
  onProviderUsageAll?: (event: HostEventOf<'provider-usage-all'>) => void
  /** Called after items of these threads were added, changed or removed. */
  onItemsChanged?: (threadIds: readonly string[]) => void
  afterApply?: (
    batches: readonly RuntimeEventBatch[],
    pass: DrainStatistics & { threadMetadata: readonly Thread[] },
  ) => void
  normalizeThreadState?: (event: HostEventOf<'thread-state'>) => HostEventOf<'thread-state'>
  /** Whether the thread's history already covers everything up to this message. */
  historyIncludesSequence?: (threadId: string, sequence: number) => boolean
}

export type EnqueueBatchesOptions = {
  /** Threads whose events the host has left out of this message. */
  omittedRuntimeThreadIds?: readonly string[] | undefined
  /** Sequence number of the host message. */
  rendererSequence?: number | undefined
  sequenceSpace?: EventSpace | undefined
  deliverRuntimeEventsImmediately?: boolean | undefined
}

export type HostEventSideEffects = {
  /** `oldThread` is the thread as it was before the event. */
  onThreadState?: (change: {
    threadId: string
    status: Thread['status']
    oldThread: Thread | undefined
  }) => void
  onThreadReset?: (threadId: string) => void
  onThreadExited?: (exit: { threadId: string; exitCode: number | null | undefined }) => void
}

export type DispatchOptions = {
  sequenceSpace?: EventSpace | undefined
  sideEffects?: HostEventSideEffects
}
