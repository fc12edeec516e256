/*
 * Declares what the store holds about running threads together with the operations on it, and
 * supplies the state it starts from. `RuntimeSlice` joins both in one type, so readers and writers
 * use the same store object. Most operations name a thread first and return nothing; their effect
 * shows only in the state.
 */
import type { ContextUsage, RuntimeEvent, RuntimeEventBatch } from '../../contracts/records/runtimeEvent.ts'
import { notBuiltSlice } from '../../state/app/slice.ts'
import type {
  CompletedTurn,
  FileCheckpoint,
  RuntimeHydrationStatus,
  RuntimeItem,
  ThreadRuntimeState,
} from './types.ts'

export type SettleOptions = {
  preserveObservedLive?: boolean
  sessionEnded?: boolean
  force?: boolean
  preserveCrossagent?: boolean
}

/** The only way other code changes what a thread's timeline holds. */
export type RuntimeSlice = ThreadRuntimeState & {
  setRuntimeHydrationStatus: (threadId: string, status: RuntimeHydrationStatus | null) => void
  applyRuntimeEvent: (threadId: string, event: RuntimeEvent) => void
  applyRuntimeEvents: (threadId: string, events: RuntimeEvent[]) => void
  /**
   * Has no thread id beside it, unlike the two operations above, so the batches themselves must
   * tell which threads they concern.
   */
  applyRuntimeEventBatches: (batches: RuntimeEventBatch[]) => void
  clearThreadRuntimeEvents: (
    threadId: string,
    options?: { keepTranscript?: boolean; keepPromptIndex?: boolean; keepOpenRequests?: boolean },
  ) => void
  reconcileStaleSubAgents: (threadId: string, options?: SettleOptions) => void
  /**
   * Takes the settle options of the single-thread form, plus an optional test that narrows down
   * the threads.
   */
  reconcileAllStaleSubAgents: (
    options?: SettleOptions & { matchesThread?: (threadId: string) => boolean },
  ) => void
  hydrateThreadRuntimeItems: (threadId: string, items: RuntimeItem[]) => void
  prependThreadRuntimeItems: (
    threadId: string,
    items: RuntimeItem[],
    protectedIds?: ReadonlySet<string>,
  ) => void
  evictThreadRuntimeItems: (threadId: string) => void
  /**
   * Both item ids are plain strings, so the compiler won't notice if they are swapped: the item
   * that moves comes first.
   */
  moveThreadRuntimeItemBefore: (threadId: string, itemId: string, beforeItemId: string) => void
  trimThreadRuntimeItems: (
    threadId: string,
    start: number,
    count: number,
    protectedIds?: ReadonlySet<string>,
  ) => void
  removeThreadRuntimeItem: (threadId: string, itemId: string) => void
  replaceThreadCompletedTurns: (threadId: string, turns: CompletedTurn[]) => void
  hydrateThreadCompletedTurns: (threadId: string, turns: CompletedTurn[]) => void
  hydrateThreadContextUsage: (threadId: string, usage: ContextUsage) => void
  /**
   * Checkpoints and turns have the same element type, so swapped lists would compile too.
   */
  hydrateThreadFileCheckpoints: (
    threadId: string,
    checkpoints: FileCheckpoint[],
    turns: FileCheckpoint[],
  ) => void
  upsertThreadFileCheckpoint: (threadId: string, checkpoint: FileCheckpoint) => void
  upsertThreadFileCheckpointTurn: (threadId: string, turn: FileCheckpoint) => void
}

/**
 * Builds new records on each call, so two stores never share one. No thread has an entry at first,
 * and readers must cope with that, as `reduceBackgroundTasks` does with `?? []`.
 */
export function emptyRuntimeState(): ThreadRuntimeState {
  return {
    runtimeItemIdsByThread: {},
    runtimeItemsByIdByThread: {},
    runtimeRequestsByThread: {},
    runtimeContextByThread: {},
    runtimeBackgroundTasksByThread: {},
    runtimeStructuralVersionByThread: {},
    runtimeCompletedTurnsByThread: {},
    runtimeOpenTurnByThread: {},
    fileCheckpointsByThread: {},
    fileCheckpointTurnsByThread: {},
    runtimeHydrationStatus: {},
  }
}

/**
 * Hands over the function itself, not a state made once.
 */
export const createRuntimeSlice = notBuiltSlice<RuntimeSlice>('runtime slice', emptyRuntimeState)
