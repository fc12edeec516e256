import {
  getRuntimeHistoryState,
  isRuntimeHistoryStateCurrent,
  type UnlocatedControl,
} from '../../runtime/history/runtimeHistoryState.ts'
import { cancelNewestLoad, isHistoryHydrated, markHistoryHydrated } from './historyLoads.ts'

/** Where the next older page is read; null when there is none, nothing before the newest page is there. */
export function olderHistoryCursor(threadId: string): number | null | undefined {
  if (!isHistoryHydrated(threadId)) return undefined
  const { scan, cursor } = getRuntimeHistoryState(threadId)
  return scan ? scan.beforePosition : cursor
}

/** For work that waits in between: whether the thread's history is still the one that it began with. */
export function historyIdentity(threadId: string): () => boolean {
  const state = getRuntimeHistoryState(threadId)
  const { generation } = state
  return () => isRuntimeHistoryStateCurrent(threadId, state, generation)
}

/** After new history was installed: all that was under way for the old one ends. */
export function resetRuntimeHistoryPaging(
  threadId: string,
  cursor: number | null,
  options: {
    /** The older pages that are loaded stay, and the new history joins them. */
    preserveExistingCursor?: boolean
    sparseControlIds?: ReadonlySet<string>
    obsoleteGoalId?: string | null
    unlocatedControl?: UnlocatedControl | null
    /** Of the load that installs, which must not end by its own success. */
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

/** Null stands for the very beginning. */
function olderOf(existing: number | null | undefined, cursor: number | null): number | null {
  if (existing === undefined || cursor === null) return cursor
  return existing === null ? null : Math.min(existing, cursor)
}
