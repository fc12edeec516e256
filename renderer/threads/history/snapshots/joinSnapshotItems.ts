/*
 * Brings parts of a host's snapshot into a window's item list without replacing the items there.
 * If the window keeps its own items, finished work of other agents is settled first, provided the
 * snapshot isn't stale, and then the snapshot's older part is put in front. If the items were
 * replaced, the host's open items are added afterwards. The steps share the app store and the
 * thread's history state, whose sparseControlIds mark items shown apart from their place in the
 * conversation.
 */
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { getRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { isTranscriptAnchorItem, noteObsoleteGoalItem } from '../../../runtime/history/runtimeItems.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { normalizeRuntimeItem } from '../../../state/conversation/items/normalizeRuntimeItem.ts'
import { isRunningSubAgentToolCall, isSubAgentToolCall } from '../../../state/conversation/items/toolCalls.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/* Merges parts of a snapshot into a thread that keeps its own, newer items. */

/** Adds the snapshot's items that are older than the thread's oldest one. */
export function joinOlderSnapshotItems(threadId: string, snapshot: readonly RuntimeItem[]): void {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const ids = runtimeItemIdsByThread[threadId] ?? []
  const held = runtimeItemsByIdByThread[threadId] ?? {}
  const history = getRuntimeHistoryState(threadId)
  // Sparse items are skipped because their position doesn't tell where the loaded history begins.
  // If the window holds g, c, d with g sparse and c an anchor, and the snapshot is g, a, b, c, d,
  // then c is the oldest and the older part is g, a, b.
  const oldestId = ids.find((id) => isTranscriptAnchorItem(held[id]) && !history.sparseControlIds.has(id))
  // Without an overlap, findIndex gives -1. Raising it to 0 makes the slice empty, whereas
  // slice(0, -1) would take nearly the whole snapshot.
  const older = snapshot.slice(
    0,
    Math.max(
      0,
      snapshot.findIndex(({ id }) => id === oldestId),
    ),
  )
  if (older.length === 0) return
  noteObsoleteGoalItem(history, ids, held)
  if (older.every(({ id }) => held[id])) return

  const firstAnchor = older.findIndex(isTranscriptAnchorItem)
  // A goal ahead of the first anchor has no known place yet, so it stays sparse. Other items in
  // the older part now have their real place and stop being sparse.
  const leading = firstAnchor < 0 ? older : older.slice(0, firstAnchor)
  const leadingGoalIds = new Set(leading.filter(({ type }) => type === 'goal').map(({ id }) => id))
  const isObsolete = ({ id }: RuntimeItem) => id === history.obsoleteGoalId
  // Copied because the next two loops change the set, while the prepend below needs it as it was.
  const sparseBefore = new Set(history.sparseControlIds)
  for (const { id } of older) if (!leadingGoalIds.has(id)) history.sparseControlIds.delete(id)
  for (const id of leadingGoalIds) if (id !== history.obsoleteGoalId) history.sparseControlIds.add(id)
  Object.assign(history, { generation: {}, needsRebase: true, scan: null })

  const { prependThreadRuntimeItems } = useAppStore.getState()
  prependThreadRuntimeItems(
    threadId,
    older.filter(({ id }) => !leadingGoalIds.has(id)),
    sparseBefore,
  )
  // Added in a second call so that the goals end up ahead of the older items. Those already held
  // or obsolete are left out.
  prependThreadRuntimeItems(
    threadId,
    leading.filter((item) => leadingGoalIds.has(item.id) && !held[item.id] && !isObsolete(item)),
  )
}

/**
 * Shows what the agent is still working on, such as its plan, although the history around it isn't loaded.
 * Once completed, such an item is removed, and returns with the page that it belongs to.
 */
export function showOpenItems(
  threadId: string,
  { openItems, runtimeItems }: Pick<ThreadSnapshot, 'openItems' | 'runtimeItems'>,
): void {
  if (!openItems) return
  const { runtimeItemsByIdByThread, prependThreadRuntimeItems, applyRuntimeEvents, removeThreadRuntimeItem } =
    useAppStore.getState()
  const held = runtimeItemsByIdByThread[threadId] ?? {}
  const { sparseControlIds } = getRuntimeHistoryState(threadId)
  const present = new Set([...openItems, ...runtimeItems].map(({ id }) => id))
  for (const id of sparseControlIds) {
    // Goals stay even if the snapshot lacks them.
    if (!held[id] || held[id].type === 'goal' || present.has(id)) continue
    sparseControlIds.delete(id)
    removeThreadRuntimeItem(threadId, id)
  }
  // A plan that is already held isn't among the missing items below, so a changed payload has to
  // be applied as an update.
  const plan = openItems.find(({ type, id }) => type === 'plan' && held[id])
  if (plan && !isSameData(held[plan.id]?.payload, plan.payload)) {
    const { id: itemId, payload } = plan
    applyRuntimeEvents(threadId, [{ type: 'item.updated', threadId, itemId, payload }])
  }
  const missing = openItems.filter(({ id }) => !held[id])
  if (missing.length === 0) return
  for (const { id } of missing) sparseControlIds.add(id)
  prependThreadRuntimeItems(threadId, missing.map(normalizeRuntimeItem), sparseControlIds)
}

/**
 * Marks the work of other agents as completed if the snapshot has its result, but the window still shows it
 * as running.
 */
export function completeFinishedSubAgents(threadId: string, snapshot: readonly RuntimeItem[]): void {
  const state = useAppStore.getState()
  const held = state.runtimeItemsByIdByThread[threadId] ?? {}
  const finished: Record<string, RuntimeItem> = {}
  for (const item of snapshot) {
    const own = held[item.id]
    if (!own || !isSameRun(own, item)) continue
    // Reported payload fields win, but everything outside the payload, such as streams, stays the
    // window's own.
    finished[item.id] = { ...own, state: 'completed', payload: { ...own.payload, ...item.payload } }
  }
  if (Object.keys(finished).length === 0) return
  const versions = state.runtimeStructuralVersionByThread
  useAppStore.setState({
    runtimeItemsByIdByThread: { ...state.runtimeItemsByIdByThread, [threadId]: { ...held, ...finished } },
    runtimeStructuralVersionByThread: { ...versions, [threadId]: (versions[threadId] ?? 0) + 1 },
  })
}

/**
 * A run that ended in an error counts as finished too. Parent, name and crossagent flag must agree
 * besides the id, and an absent flag equals false.
 */
function isSameRun(own: RuntimeItem, reported: RuntimeItem): boolean {
  const { payload } = reported
  return (
    reported.type === 'tool_call' &&
    reported.state === 'completed' &&
    isRunningSubAgentToolCall(own) &&
    own.parentItemId === reported.parentItemId &&
    isSubAgentToolCall(payload) &&
    (payload.status === 'success' || payload.status === 'error') &&
    payload.name === own.payload.name &&
    (payload.isCrossagent === true) === (own.payload.isCrossagent === true)
  )
}
