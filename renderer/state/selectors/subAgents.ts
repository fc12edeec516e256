/*
 * Finds out which threads have running sub-agents and which go on working after their turn has
 * ended. One pass over a thread's items yields both the ids and the native flag, and is cached per
 * thread until the seen items change. The selectors for single threads and for lists build on that
 * result. Live workflows come from a store of their own, and the hooks merge them with the native
 * sub-agents. Results keep their identity where possible, since the selectors run on each store
 * change.
 */
import { useMemo } from 'react'
import { shallow, useShallow } from 'zustand/shallow'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { isSameSeen, seenItems, type SeenItems } from '../conversation/projection/firstChangedIndex.ts'
import { createProjectionCache } from '../conversation/projection/projectionCache.ts'
import { isSubAgentToolCall, isWorkflowToolCall } from '../conversation/items/toolCalls.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../conversation/items/types.ts'
import {
  useThreadHasLiveWorkflow,
  useThreadLiveWorkflowStore,
} from '../../threads/workflows/useThreadLiveWorkflowStore.ts'
import { useAppStore } from '../app/store.ts'
import type { AppState } from '../app/types.ts'
import { threadsById } from './records.ts'

/* Sub-agents, started by a thread's own agent. They may continue after its turn has ended. */

type ItemsState = Pick<
  ThreadRuntimeState,
  'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread' | 'runtimeStructuralVersionByThread'
>
type SubAgents = { itemIds: string[]; hasNative: boolean }

/**
 * Shared by all threads without sub-agents, so that their `itemIds` is the same array each time.
 * It must not be mutated.
 */
const noSubAgents: SubAgents = { itemIds: [], hasNative: false }
const cache = createProjectionCache<{ seen: SeenItems; subAgents: SubAgents }>(200)

/** The tool calls that run the sub-agents, in the order of the timeline. */
export function selectSubAgentItemIds(state: ItemsState, threadId: string): string[] {
  return selectSubAgents(state, threadId).itemIds
}

/** Whether a sub-agent is running that isn't a workflow. Workflows are tracked separately. */
export function selectThreadHasActiveNativeSubAgent(state: ItemsState, threadId: string): boolean {
  return selectSubAgents(state, threadId).hasNative
}

function selectSubAgents(state: ItemsState, threadId: string): SubAgents {
  const seen = seenItems(state, threadId)
  if (seen.ids.length === 0) return noSubAgents
  const cached = cache.get(threadId)
  // Items are classified again only if what was seen of them differs from the last call.
  if (cached && isSameSeen(cached.seen, seen)) return cached.subAgents
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const kinds = seen.ids.map((id) => subAgentKind(items[id]))
  const itemIds = seen.ids.filter((_id, index) => kinds[index])
  // `itemIds` includes workflows but `hasNative` does not: a thread that runs just a workflow has
  // one id and `hasNative` false.
  const subAgents = itemIds.length > 0 ? { itemIds, hasNative: kinds.includes('native') } : noSubAgents
  cache.set(threadId, { seen, subAgents })
  return subAgents
}

function subAgentKind(item: RuntimeItem | undefined): 'native' | 'workflow' | null {
  // Items with a parent are left out, so a sub-agent's own nested calls aren't listed beside it.
  if (item?.type !== 'tool_call' || item.parentItemId || !isSubAgentToolCall(item.payload)) return null
  if (isWorkflowToolCall(item.payload)) {
    // A workflow's item state isn't consulted here, so a completed call still counts if it was
    // observed live and has no error status.
    return item.payload.status !== 'error' && item.observedLive ? 'workflow' : null
  }
  return item.state === 'completed' ? null : 'native'
}

export function useThreadHasActiveSubAgent(threadId: string): boolean {
  const hasNative = useAppStore((state) => selectThreadHasActiveNativeSubAgent(state, threadId))
  // The hook stands before `||` because it must run on every render. Behind `hasNative` it would
  // be skipped at times, which breaks React's rule of a fixed hook order.
  return useThreadHasLiveWorkflow(threadId) || hasNative
}

/** Whether the thread is still working although its turn is over, and isn't waiting for the user. */
export function useThreadWorkingInBackground(threadId: string): boolean {
  const hasSubAgent = useThreadHasActiveSubAgent(threadId)
  return useAppStore((state) => selectIsWorkingInBackground(state, threadId, hasSubAgent))
}

export function selectIsWorkingInBackground(
  state: AppState,
  threadId: string,
  hasSubAgent: boolean,
): boolean {
  const thread = threadsById(state.threads).get(threadId)
  // Requires an explicit false. A thread whose turn state is not recorded yet doesn't count as
  // working in the background.
  if (!thread || state.runtimeOpenTurnByThread[threadId] !== false) return false
  const { status, attention } = thread
  if (attention !== 'none' && attention !== 'working') return false
  if (status === 'working' && (state.runtimeBackgroundTasksByThread[threadId]?.length ?? 0) > 0) return true
  // Background tasks count only for a working thread, whereas a sub-agent also counts after the
  // thread became idle or finished.
  return hasSubAgent && (status === 'working' || status === 'idle' || status === 'finished')
}

type ThreadIds = { index: object; versions: object; ids: string[] }
const idsByList = new WeakMap<readonly Thread[], ThreadIds>()

/**
 * Returns the same array while its content is the same, because this runs for all threads on every change of
 * the store.
 */
export function selectThreadIdsWithActiveNativeSubAgent(
  state: ItemsState,
  threads: readonly Thread[],
): string[] {
  const { runtimeItemIdsByThread: index, runtimeStructuralVersionByThread: versions } = state
  const cached = idsByList.get(threads)
  // The items map itself isn't compared. A change inside an item is noticed here only if the index
  // or the version map is replaced as well.
  if (cached?.index === index && cached.versions === versions) return cached.ids
  const found = threads.flatMap(({ id }) => (selectThreadHasActiveNativeSubAgent(state, id) ? id : []))
  const ids = cached && shallow(cached.ids, found) ? cached.ids : found
  // Stores the new maps even when the old array is kept, so the next call can stop at the identity
  // check.
  idsByList.set(threads, { index, versions, ids })
  return ids
}

export function useThreadIdsWithActiveNativeSubAgent(threads: readonly Thread[]): string[] {
  return useAppStore(useShallow((state) => selectThreadIdsWithActiveNativeSubAgent(state, threads)))
}

/** Returns all threads with a live workflow, and those in `threads` with a live sub-agent. */
export function useLiveThreadIds(threads: readonly Thread[]): ReadonlySet<string> {
  const workflows = useThreadLiveWorkflowStore((state) => state.liveThreadIds)
  const subAgents = useThreadIdsWithActiveNativeSubAgent(threads)
  // Without native sub-agents the workflow store's own set is returned, so no new set is made.
  return useMemo(
    () => (subAgents.length > 0 ? new Set([...workflows, ...subAgents]) : workflows),
    [workflows, subAgents],
  )
}
