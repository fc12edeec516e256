import type { RuntimeHistoryState, UnlocatedControl } from '../../../runtime/history/runtimeHistoryState.ts'
import {
  aliasRuntimeItemKey,
  isTranscriptAnchorItem,
  runtimeItemKey,
} from '../../../runtime/history/runtimeItems.ts'
import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'

/*
 * Merges the items of a snapshot with those in the window: newer live items, older pages, and
 * messages just sent.
 */

export type HeldItems = { ids: readonly string[]; byId: Readonly<Record<string, RuntimeItem>> }

/**
 * Whether the snapshot's item may replace the one in the window, because it lacks nothing that the window
 * already has.
 */
function isCompatible(held: RuntimeItem, next: RuntimeItem): boolean {
  if (held.type !== next.type || held.parentItemId !== next.parentItemId) return false
  if (held.state === 'completed' && next.state !== 'completed') return false
  return Object.entries(held.streams).every(
    ([name, text]) => (text?.length ?? 0) <= (next.streams[name]?.length ?? 0),
  )
}

/**
 * Whether the window's newest items match the snapshot, beginning with the snapshot's first item. The
 * snapshot may have more items at the end.
 */
export function matchesLiveTail(snapshot: readonly RuntimeItem[], held: HeldItems): boolean {
  const firstAnchor = Math.max(0, snapshot.findIndex(isTranscriptAnchorItem))
  const window = snapshot.slice(firstAnchor)
  const start = window.length > 0 ? held.ids.indexOf(window[0]!.id) : -1
  if (start < 0) return false
  const tail = held.ids.slice(start)
  const isFaithful = (item: RuntimeItem) => {
    const own = held.byId[item.id]
    return !own || isCompatible(own, item)
  }
  return (
    tail.length <= window.length &&
    tail.every((id, offset) => id === window[offset]!.id) &&
    window.slice(tail.length).every(({ id }) => !held.byId[id]) &&
    snapshot.every(isFaithful)
  )
}

/** Whether the window has received more of the thread than the snapshot contains. */
export function hasNewerLiveTail(snapshot: readonly RuntimeItem[], held: HeldItems): boolean {
  const newestId = held.ids.findLast((id) => held.byId[id]?.observedLive)
  const newest = newestId === undefined ? undefined : held.byId[newestId]
  if (!newest) return false
  const reported = snapshot.findLast(({ id }) => id === newestId)
  return !reported || !isCompatible(newest, reported)
}

/**
 * Returns the snapshot's item, with the details added that only this window has. Returns the window's own
 * item if nothing changed.
 */
export function withLocalDetails(item: RuntimeItem, held: RuntimeItem | undefined): RuntimeItem {
  if (!held) return item
  const { observedLive, startedAt, completedAt } = held
  const next: RuntimeItem = {
    ...item,
    ...(observedLive && { observedLive }),
    ...(startedAt !== undefined && { startedAt }),
    ...(completedAt !== undefined && { completedAt }),
  }
  if (isSameData(held, next)) return held
  if (runtimeItemKey(held) !== held.id) aliasRuntimeItemKey(next, held)
  return next
}

export type MergedHistory = {
  items: RuntimeItem[]
  sparseControlIds: Set<string>
  /** Keeps the loaded older pages, and continues paging from where they begin. */
  preserveExistingCursor: boolean
  obsoleteGoalId: string | null
  unlocatedControl: UnlocatedControl | null
}

/**
 * Joins the snapshot's items to the loaded older pages. If the snapshot starts in the middle of the history,
 * the agent's current goal comes first, although it belongs somewhere among the older pages. Its right
 * position is determined later.
 */
export function mergeWithLoadedHistory(
  snapshot: readonly RuntimeItem[],
  nextCursor: number | null,
  held: HeldItems,
  history: RuntimeHistoryState,
): MergedHistory {
  const nothingOlder: MergedHistory = {
    items: [...snapshot],
    sparseControlIds: new Set(),
    preserveExistingCursor: false,
    obsoleteGoalId: null,
    unlocatedControl: null,
  }
  if (nextCursor === null) return nothingOlder
  const anchorIndex = snapshot.findIndex(isTranscriptAnchorItem)
  const leading = anchorIndex < 0 ? snapshot : snapshot.slice(0, anchorIndex)
  const anchor = snapshot[anchorIndex]
  const joint = held.ids.findIndex(
    (id) => !history.sparseControlIds.has(id) && runtimeItemKey(held.byId[id]!) === anchor?.id,
  )
  const leadingGoals = leading.filter(({ type }) => type === 'goal').map(({ id }) => id)
  if (joint < 0) return { ...nothingOlder, sparseControlIds: new Set(leadingGoals) }

  const { obsoleteGoalId } = history
  const isDropped = (id: string) => id === obsoleteGoalId && leadingGoals.includes(id)
  const reported = new Map(snapshot.map((item) => [item.id, item]))
  const older = held.ids
    .slice(0, joint)
    .filter((id) => !isDropped(id))
    .map((id) => reported.get(id) ?? held.byId[id]!)
  const olderIds = new Set(older.map(({ id }) => id))
  const newLeading = leading.filter(({ id }) => !olderIds.has(id) && !isDropped(id))

  const isUnplaced = ({ id, type }: RuntimeItem) =>
    type === 'goal' && (!held.byId[id] || id === history.unlocatedControl?.id)
  const canBePlaced = older.some((item) => isTranscriptAnchorItem(item))
  const unplaced = canBePlaced ? newLeading.findLast(isUnplaced) : undefined
  const leadingIds = new Set(leading.map(({ id }) => id))
  return {
    items: [
      ...newLeading.filter((item) => item !== unplaced),
      ...older,
      ...(unplaced ? [unplaced] : []),
      ...snapshot.filter(({ id }) => !olderIds.has(id) && !leadingIds.has(id)),
    ],
    sparseControlIds: new Set([
      ...older.filter(({ id }) => history.sparseControlIds.has(id)).map(({ id }) => id),
      ...newLeading.filter(({ type }) => type === 'goal').map(({ id }) => id),
    ]),
    preserveExistingCursor: true,
    obsoleteGoalId,
    unlocatedControl: unplaced ? { id: unplaced.id, beforeItemId: anchor!.id, cursor: nextCursor } : null,
  }
}
