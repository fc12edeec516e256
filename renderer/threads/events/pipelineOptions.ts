import type { AgentStatusEvent } from '../../agents/statuses/applyAgentStatusEvent.ts'
import type { StoreApi } from 'zustand'
import type { HostEvent, HostEventOf } from '../../contracts/records/hosts/hostEvent.ts'
import type { RuntimeEventBatch } from '../../contracts/records/threads/runtimeEvent.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { EventSpace } from '../../contracts/wire/frames.ts'
import type { AppState } from '../../state/app/types.ts'
import type { RecoveryStrategy } from './createThreadRecoveries.ts'
import type { DrainStatistics, QueueLimits } from './RuntimeEventQueue.ts'

/** Events of a kind that the pipeline only passes on. */
export type RuntimeEventPipelineHooks = {
  /** Gets every event of a plain terminal, which is no thread. */
  routeShellEvent?: (event: HostEvent) => void
  onThreadOutput?: (threadId: string, data: string) => void
  /** What was written to the thread's terminal no longer holds. */
  onThreadOutputCleared?: (threadId: string) => void
  /** These two run what they are given, once, and may measure it. Its numbers are there when it has run. */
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
  /** Items of these threads came, changed or went. */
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
  /** Threads of which the host left out events. */
  omittedRuntimeThreadIds?: readonly string[] | undefined
  /** The number of the host message. */
  rendererSequence?: number | undefined
  sequenceSpace?: EventSpace | undefined
  deliverRuntimeEventsImmediately?: boolean | undefined
}

export type HostEventSideEffects = {
  /** `oldThread` is the row before the event. */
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
