/*
 * Holds the runtime state of all threads in maps keyed by thread id, and the actions that change
 * it. Live events go through `applyBatches` to the reducer, while changes to the loaded history go
 * through `restructure`, which raises the thread's structural version if anything changed. Some
 * data lives outside the store, such as the prompt index, the projection caches, the change log
 * and the crossagent marks. Actions that change items therefore also have to forget or mark the
 * parts of it that no longer fit. Clearing and evicting drop a thread's key from groups of these
 * maps, which are listed below the slice.
 */
import type { FileCheckpoint } from '../../../contracts/records/threads/fileCheckpoint.ts'
import type {
  ContextUsage,
  RuntimeEvent,
  RuntimeEventBatch,
} from '../../../contracts/records/threads/runtimeEvent.ts'
import {
  forgetThreadPromptIndex,
  markThreadPromptIndexStale,
} from '../../../runtime/history/threadPromptIndex.ts'
import { dropKey, setKey } from '../../app/recordKeys.ts'
import { unchanged, type Slice } from '../../app/slice.ts'
import type { AppState } from '../../app/types.ts'
import { withClearedTranscript } from '../../threads/pendingLaunches.ts'
import { forgetThreadRuntimeCaches } from '../projection/projectionCache.ts'
import { markLiveCrossagentItems } from './crossagentMarks.ts'
import { replaceCheckpoints, storeCheckpoints } from './fileCheckpoints.ts'
import { installItems, moveItemBefore, prependItems, trimItems } from './historyItems.ts'
import { clearStructuralChangeLog } from './lineage.ts'
import { reduceRuntimeEventBatches } from './reduce.ts'
import { removeItems, type ItemsState } from './removeItems.ts'
import { settleStaleSubAgents, type SettleOptions } from './settleStaleSubAgents.ts'
import { mergeCompletedTurns } from './turns.ts'
import type { CompletedTurn, RuntimeHydrationStatus, RuntimeItem, ThreadRuntimeState } from './types.ts'

/**
 * Actions that change a thread's timeline. Code that installs a host's snapshot of the thread changes it
 * directly instead.
 */
export type RuntimeSlice = ThreadRuntimeState & {
  /** Null once the thread's history is loaded, or is no longer needed. */
  setRuntimeHydrationStatus: (threadId: string, status: RuntimeHydrationStatus | null) => void
  applyRuntimeEvent: (threadId: string, event: RuntimeEvent) => void
  applyRuntimeEvents: (threadId: string, events: RuntimeEvent[]) => void
  /** Applies the batches of all threads as one change, so that subscribers are notified only once. */
  applyRuntimeEventBatches: (batches: RuntimeEventBatch[]) => void
  /**
   * By default everything goes, open requests and prompt index included. Each option spares one
   * part, but context usage, background tasks and the open turn are dropped in any case.
   */
  clearThreadRuntimeEvents: (
    threadId: string,
    options?: { keepTranscript?: boolean; keepPromptIndex?: boolean; keepOpenRequests?: boolean },
  ) => void
  reconcileStaleSubAgents: (threadId: string, options?: SettleOptions) => void
  /**
   * Looks only at threads that have items in memory. Without `matchesThread` it takes all of
   * those.
   */
  reconcileAllStaleSubAgents: (
    options?: SettleOptions & { matchesThread?: (threadId: string) => boolean },
  ) => void
  /** Installs the first page of history, unless the thread shows items already. */
  hydrateThreadRuntimeItems: (threadId: string, items: RuntimeItem[]) => void
  prependThreadRuntimeItems: (
    threadId: string,
    items: RuntimeItem[],
    protectedIds?: ReadonlySet<string>,
  ) => void
  /** Removes the thread's items from memory, but keeps its open requests and checkpoints. */
  evictThreadRuntimeItems: (threadId: string) => void
  moveThreadRuntimeItemBefore: (threadId: string, itemId: string, beforeItemId: string) => void
  /**
   * `start` is an index into the thread's item order. Items in `protectedIds` stay even if they
   * are inside the range.
   */
  trimThreadRuntimeItems: (
    threadId: string,
    start: number,
    count: number,
    protectedIds?: ReadonlySet<string>,
  ) => void
  removeThreadRuntimeItem: (threadId: string, itemId: string) => void
  /**
   * Overwrites the thread's turns, whereas `hydrateThreadCompletedTurns` merges the given turns
   * with those already stored.
   */
  replaceThreadCompletedTurns: (threadId: string, turns: CompletedTurn[]) => void
  hydrateThreadCompletedTurns: (threadId: string, turns: CompletedTurn[]) => void
  /**
   * Stores how full the agent's context was according to the history. Does nothing if live events have
   * already reported this, because they are newer.
   */
  hydrateThreadContextUsage: (threadId: string, usage: ContextUsage) => void
  hydrateThreadFileCheckpoints: (
    threadId: string,
    checkpoints: FileCheckpoint[],
    turns: FileCheckpoint[],
  ) => void
  upsertThreadFileCheckpoint: (threadId: string, checkpoint: FileCheckpoint) => void
  upsertThreadFileCheckpointTurn: (threadId: string, turn: FileCheckpoint) => void
}

/**
 * Returns new maps at each call, so two stores never share one.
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

export const createRuntimeSlice: Slice<RuntimeSlice> = (set, get, env) => {
  const applyBatches = (batches: RuntimeEventBatch[]) => {
    // The marks are kept outside the store, and `settleStaleSubAgents` consults them. Setting them
    // first means that they exist by the time subscribers see the new items.
    for (const { threadId, events } of batches) markLiveCrossagentItems(threadId, events)
    set((state) => reduceRuntimeEventBatches(state, batches, env))
  }

  /**
   * Changes a thread's items for another reason than an event. Everything derived from the items is rebuilt.
   */
  const restructure = (threadId: string, change: (state: AppState) => Partial<ItemsState>): boolean => {
    const state = get()
    const patch = change(state)
    // An empty patch means that `change` had nothing to do. Returning before `set` keeps the
    // version and spares subscribers a notification, and the result false tells callers to leave
    // the prompt index alone.
    if (Object.keys(patch).length === 0) return false
    // Cleared before `set`, so that a subscriber that reads the log during the update finds no
    // entries from before the change.
    clearStructuralChangeLog(threadId)
    // Items and version go into one `set`, so no subscriber can see new items under the old
    // version.
    set({ ...patch, ...raiseVersion(state, threadId) })
    return true
  }

  return {
    ...emptyRuntimeState(),

    setRuntimeHydrationStatus: (threadId, status) => {
      // A null status removes the thread's key instead of storing null.
      set(({ runtimeHydrationStatus: byThread }) => ({
        runtimeHydrationStatus: status ? setKey(byThread, threadId, status) : dropKey(byThread, threadId),
      }))
    },

    applyRuntimeEvent: (threadId, event) => applyBatches([{ threadId, events: [event] }]),
    applyRuntimeEvents: (threadId, events) => applyBatches([{ threadId, events }]),
    applyRuntimeEventBatches: applyBatches,

    clearThreadRuntimeEvents: (
      threadId,
      { keepTranscript = false, keepPromptIndex = false, keepOpenRequests = false } = {},
    ) => {
      // If the transcript or the index is to be kept, the index is only marked as stale. Otherwise
      // it is dropped.
      if (keepTranscript || keepPromptIndex) markThreadPromptIndexStale(threadId)
      else forgetThreadPromptIndex(threadId)
      forgetThreadRuntimeCaches(threadId)
      // Everything is computed from the state before the clear, so `withClearedTranscript` still
      // receives the items that this same update removes.
      set((state) => ({
        ...dropFields(state, threadId, [
          ...liveFields,
          ...(keepOpenRequests ? [] : (['runtimeRequestsByThread'] as const)),
          ...(keepTranscript ? [] : transcriptFields),
        ]),
        ...(!keepTranscript && {
          pendingByThreadId: withClearedTranscript(
            state.pendingByThreadId,
            threadId,
            state.runtimeItemsByIdByThread[threadId] ?? {},
          ),
        }),
      }))
    },

    evictThreadRuntimeItems: (threadId) => {
      forgetThreadPromptIndex(threadId)
      forgetThreadRuntimeCaches(threadId)
      // The prompt index and caches are forgotten even if no items are loaded, but the store's
      // fields are dropped only if the thread has an item list.
      set((state) =>
        state.runtimeItemIdsByThread[threadId]
          ? dropFields(state, threadId, [...liveFields, ...transcriptFields])
          : unchanged,
      )
    },

    reconcileStaleSubAgents: (threadId, options = {}) => {
      set((state) => settleThreads(state, [threadId], options))
    },
    reconcileAllStaleSubAgents: ({ matchesThread = () => true, ...options } = {}) => {
      set((state) =>
        settleThreads(state, Object.keys(state.runtimeItemsByIdByThread).filter(matchesThread), options),
      )
    },

    hydrateThreadRuntimeItems: (threadId, items) => {
      restructure(threadId, (state) => installItems(state, threadId, items))
    },
    prependThreadRuntimeItems: (threadId, items, protectedIds) => {
      restructure(threadId, (state) => prependItems(state, threadId, items, protectedIds))
    },
    moveThreadRuntimeItemBefore: (threadId, itemId, beforeItemId) => {
      restructure(threadId, (state) => moveItemBefore(state, threadId, itemId, beforeItemId))
    },
    trimThreadRuntimeItems: (threadId, start, count, protectedIds) => {
      // The index is forgotten only if items were really removed. A range that starts after the
      // last item leaves it as it is.
      if (!restructure(threadId, (state) => trimItems(state, threadId, start, count, protectedIds))) return
      forgetThreadPromptIndex(threadId)
    },
    removeThreadRuntimeItem: (threadId, itemId) => {
      // `removeItems` returns a patch for any non-empty set, even if no id matches. Without this
      // check, an unknown id would raise the version and notify subscribers for nothing.
      const remove = (state: AppState) =>
        state.runtimeItemsByIdByThread[threadId]?.[itemId]
          ? removeItems(state, threadId, new Set([itemId]))
          : {}
      if (!restructure(threadId, remove)) return
      markThreadPromptIndexStale(threadId)
    },

    replaceThreadCompletedTurns: (threadId, turns) => {
      set((state) => ({
        runtimeCompletedTurnsByThread: setKey(state.runtimeCompletedTurnsByThread, threadId, turns),
      }))
    },
    hydrateThreadCompletedTurns: (threadId, turns) => {
      // An empty page has nothing to merge, so the state isn't touched.
      if (turns.length === 0) return
      set(({ runtimeCompletedTurnsByThread: byThread }) => ({
        runtimeCompletedTurnsByThread: setKey(
          byThread,
          threadId,
          mergeCompletedTurns(byThread[threadId] ?? [], turns),
        ),
      }))
    },
    hydrateThreadContextUsage: (threadId, usage) => {
      set(({ runtimeContextByThread: byThread }) =>
        byThread[threadId] ? unchanged : { runtimeContextByThread: setKey(byThread, threadId, usage) },
      )
    },

    hydrateThreadFileCheckpoints: (threadId, checkpoints, turns) => {
      // Takes the two lists as the thread's full set, so checkpoints missing from them are
      // dropped. The two upserts below add to what is stored.
      set((state) => replaceCheckpoints(state, threadId, checkpoints, turns))
    },
    upsertThreadFileCheckpoint: (threadId, checkpoint) => {
      set((state) => storeCheckpoints(state, threadId, [checkpoint], []))
    },
    upsertThreadFileCheckpointTurn: (threadId, turn) => {
      set((state) => storeCheckpoints(state, threadId, [], [turn]))
    },
  }
}

/**
 * State of the running session. Clearing and evicting both drop it, even if the transcript is
 * kept. Open requests aren't listed here, because eviction keeps them and clearing decides by an
 * option.
 */
const liveFields = [
  'runtimeContextByThread',
  'runtimeBackgroundTasksByThread',
  'runtimeOpenTurnByThread',
] as const
/**
 * These go together, because the order, the items and their version describe the same list. Since
 * the version is dropped as well, it starts at 1 again when the history is next loaded.
 */
const transcriptFields = [
  'runtimeItemIdsByThread',
  'runtimeItemsByIdByThread',
  'runtimeStructuralVersionByThread',
  'runtimeCompletedTurnsByThread',
] as const

function dropFields(
  state: AppState,
  threadId: string,
  fields: readonly (keyof ThreadRuntimeState)[],
): Partial<AppState> {
  // Removes only this thread's key from each map, so other threads keep their entries. The maps
  // hold different types of values, hence `unknown`.
  return Object.fromEntries(fields.map((field) => [field, dropKey<unknown>(state[field], threadId)]))
}

/**
 * A thread without a version counts as 0, so its first change gives 1. The result contains the
 * versions of all threads and can replace the whole map.
 */
function raiseVersion(state: AppState, threadId: string): Partial<AppState> {
  const versions = state.runtimeStructuralVersionByThread
  return { runtimeStructuralVersionByThread: { ...versions, [threadId]: (versions[threadId] ?? 0) + 1 } }
}

/**
 * Collects the results for all given threads in one patch, so that the caller needs a single
 * `set`. Threads without items or without an agent to settle are skipped and keep their version.
 */
function settleThreads(
  state: AppState,
  threadIds: readonly string[],
  options: SettleOptions,
): Partial<AppState> {
  let patch: Partial<AppState> = unchanged
  for (const threadId of threadIds) {
    const items = state.runtimeItemsByIdByThread[threadId]
    const settled = items && settleStaleSubAgents(threadId, items, options)
    if (!settled) continue
    // Builds on the patch so far, because each round replaces whole maps. If threads a and b both
    // change, starting from `state` again would lose the settled items and raised version of a
    // when b is added.
    const current = { ...state, ...patch }
    patch = {
      runtimeItemsByIdByThread: { ...current.runtimeItemsByIdByThread, [threadId]: settled },
      ...raiseVersion(current, threadId),
    }
  }
  return patch
}
