import {
  getRuntimeHistoryState,
  isRuntimeHistoryStateCurrent,
  type UnlocatedControl,
} from '../../runtime/history/runtimeHistoryState.ts'
import { cancelNewestLoad, isHistoryHydrated, markHistoryHydrated } from './historyLoads.ts'

/**
 * The position at which the next older page is read. Null if there is none, undefined until the
 * newest page is loaded.
 */
export function olderHistoryCursor(threadId: string): number | null | undefined {
  if (!isHistoryHydrated(threadId)) return undefined
  const { scan, cursor } = getRuntimeHistoryState(threadId)
  return scan ? scan.beforePosition : cursor
}

/**
 * Returns a function that checks whether the thread still has the same history. Call it after each `await`.
 */
export function historyIdentity(threadId: string): () => boolean {
  const state = getRuntimeHistoryState(threadId)
  const { generation } = state
  return () => isRuntimeHistoryStateCurrent(threadId, state, generation)
}

/** Call after installing a new history. Cancels the reads that are in progress for the old one. */
export function resetRuntimeHistoryPaging(
  threadId: string,
  cursor: number | null,
  options: {
    /** Keeps the loaded older pages, and continues paging from where they begin. */
    preserveExistingCursor?: boolean
    sparseControlIds?: ReadonlySet<string>
    obsoleteGoalId?: string | null
    unlocatedControl?: UnlocatedControl | null
    /** Signal of the load that installs the new history, because that load must not be cancelled. */
    installingSignal?: AbortSignal | undefined
  } = {},
): void {
  const { preserveExistingCursor = false, sparseControlIds, obsoleteGoalId, unlocatedControl } = options
  cancelNewestLoad(threadId, options.installingSignal)
  const state = getRuntimeHistoryState(threadId)
  state.generation = {}
  state.scan = null
  if (!preserveExistingCursor) state.needsRebase = false
  if (sparseControlIds || !preserveExistingCursor) state.sparseControlIds = new Set(sparseControlIds)
  if (obsoleteGoalId !== undefined || !preserveExistingCursor) state.obsoleteGoalId = obsoleteGoalId ?? null
  state.unlocatedControl = unlocatedControl ?? null
  state.cursor = preserveExistingCursor ? olderOf(state.cursor, cursor) : cursor
  markHistoryHydrated(threadId)
}

/** Returns the older of two positions. Null is the start of the history. */
function olderOf(existing: number | null | undefined, cursor: number | null): number | null {
  if (existing === undefined || cursor === null) return cursor
  return existing === null ? null : Math.min(existing, cursor)
}
