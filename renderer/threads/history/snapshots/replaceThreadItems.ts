import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import type { ThreadSnapshot } from '../../../contracts/records/threads/threadSnapshot.ts'
import { getRuntimeHistoryState } from '../../../runtime/history/runtimeHistoryState.ts'
import { noteObsoleteGoalItem } from '../../../runtime/history/runtimeItems.ts'
import {
  forgetThreadPromptIndex,
  markThreadPromptIndexStale,
} from '../../../runtime/history/threadPromptIndex.ts'
import { setOrDrop } from '../../../state/app/recordKeys.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { clearStructuralChangeLog } from '../../../state/conversation/items/lineage.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { ensureRuntimeControlLocated } from '../ensureRuntimeControlLocated.ts'
import type { InstallOptions } from './installThreadSnapshot.ts'
import { resetRuntimeHistoryPaging } from '../paging.ts'
import { mergeWithLoadedHistory, withLocalDetails, type HeldItems } from './snapshotItems.ts'
import { failLostMessages, unconfirmedMessages } from '../unconfirmedMessages.ts'

/**
 * Inserts the messages that exist only in this window into the items of a snapshot. Each goes before the same
 * item as in the window, or else to the end. A failed message from before any confirmed one goes to the top.
 */
function withUnreported(
  reported: readonly RuntimeItem[],
  unreported: readonly RuntimeItem[],
  heldIds: readonly string[],
): RuntimeItem[] {
  const items = [...reported]
  for (const item of unreported.toReversed()) {
    const places = new Map(items.map(({ id }, index) => [id, index]))
    const next = heldIds.slice(heldIds.indexOf(item.id) + 1).find((id) => places.has(id))
    const { clientInputDelivery, clientInputAfter } = item.payload
    const isFirst = clientInputDelivery === 'failed' && clientInputAfter === undefined
    items.splice(next === undefined ? (isFirst ? 0 : items.length) : places.get(next)!, 0, item)
  }
  return items
}

/** Replaces a thread's items with the snapshot's, and keeps what only this window has. */
export function replaceThreadItems(
  snapshot: ThreadSnapshot,
  snapshotItems: readonly RuntimeItem[],
  held: HeldItems,
  isActive: boolean,
  { installingSignal, preserveCrossagentRows = false }: InstallOptions,
): void {
  const { thread, runtimeNextCursor } = snapshot
  const threadId = thread.id
  const history = getRuntimeHistoryState(threadId)
  noteObsoleteGoalItem(history, held.ids, held.byId)
  const known = snapshotItems.map((item) => withLocalDetails(item, held.byId[item.id]))
  const merged = mergeWithLoadedHistory(known, runtimeNextCursor, held, history)
  const reportedIds = new Set(merged.items.map(({ id }) => id))
  const unreported = unconfirmedMessages(threadId).filter(({ id }) => !reportedIds.has(id))
  const items = withUnreported(merged.items, unreported, held.ids)
  const byId = Object.fromEntries(items.map((item) => [item.id, item]))

  if (held.ids.some((id) => !byId[id])) {
    if (runtimeNextCursor === null) forgetThreadPromptIndex(threadId)
    else markThreadPromptIndexStale(threadId)
  }
  resetRuntimeHistoryPaging(threadId, runtimeNextCursor, { ...merged, installingSignal })
  clearStructuralChangeLog(threadId)
  useAppStore.setState((state) => ({
    runtimeItemIdsByThread: { ...state.runtimeItemIdsByThread, [threadId]: items.map(({ id }) => id) },
    runtimeItemsByIdByThread: { ...state.runtimeItemsByIdByThread, [threadId]: byId },
    runtimeStructuralVersionByThread: {
      ...state.runtimeStructuralVersionByThread,
      [threadId]: (state.runtimeStructuralVersionByThread[threadId] ?? 0) + 1,
    },
    // Set the state of the open turn here, because the events that opened or closed the turn may have been
    // dropped as part of the snapshot.
    runtimeOpenTurnByThread: setOrDrop(state.runtimeOpenTurnByThread, threadId, isActive || undefined),
  }))
  failLostMessages(threadId)
  // Find out where the agent's goal belongs in the conversation. If this fails, it is tried again before the
  // next older page is read.
  if (merged.unlocatedControl) ignoreFailure(ensureRuntimeControlLocated(threadId))
  if (isActive) return
  useAppStore.getState().reconcileStaleSubAgents(threadId, {
    preserveObservedLive: preserveCrossagentRows,
    preserveCrossagent: preserveCrossagentRows,
    sessionEnded: thread.status === 'inactive',
  })
}
