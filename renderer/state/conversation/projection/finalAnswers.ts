import { openingTypes } from '../items/turns.ts'
import type { CompletedTurn, RuntimeItem, ThreadRuntimeState } from '../items/types.ts'
import { anchorCompletedTurns, type AnchoredTurns } from './anchorCompletedTurns.ts'
import { selectDisplayedItemIds } from './displayedItems.ts'
import { firstChangedIndex, isSameSeen, seenItems, type SeenItems } from './firstChangedIndex.ts'
import { createProjectionCache } from './projectionCache.ts'
import { entryItemIds, type TimelineEntry } from './timelineEntries.ts'

/**
 * `candidate`: the message is the last item so far, so it may be the agent's final answer. `confirmed`: it
 * was the final answer, because the turn is over, or the user then sent a message or switched to another
 * agent or model.
 */
export type FinalAnswerStatus = 'none' | 'candidate' | 'confirmed'

export type FinalAnswerProjection = {
  completedTurnsByAnchor: ReadonlyMap<string, CompletedTurn>
  latestCompletedAnswerId: string | null
  finalAnswerStatusByItemId: ReadonlyMap<string, FinalAnswerStatus>
}

export type ItemTurnInfo = {
  completedTurnStartedAt?: number
  completedTurnEndedAt?: number
  completedTurnWaitedMs?: number | undefined
  completedTurnWasStopped?: true | undefined
  latestCompletedAnswerId: string | null
  finalAnswerStatus: FinalAnswerStatus
}

type Cached = FinalAnswerProjection & {
  seen: SeenItems
  turns: CompletedTurn[]
  anchored: AnchoredTurns
  /** The position of the last item at which a turn has ended. */
  lastAnchorPosition: number
}

const cache = createProjectionCache<Cached>()
const noTurns: CompletedTurn[] = []

export function selectFinalAnswerProjection(
  state: ThreadRuntimeState,
  threadId: string,
): FinalAnswerProjection {
  return selectTurnProjection(state, threadId)
}

/** Returns the times of the thread's turns, assigned to the items below which the conversation shows them. */
export function selectAnchoredTurns(state: ThreadRuntimeState, threadId: string): AnchoredTurns {
  return selectTurnProjection(state, threadId).anchored
}

/** Returns what a row shows about its turn: the duration, and whether the item is the final answer. */
export function itemTurnInfo(
  state: ThreadRuntimeState,
  threadId: string,
  item: RuntimeItem,
  isTurnActive: boolean,
): ItemTurnInfo {
  if (item.parentItemId) return { latestCompletedAnswerId: null, finalAnswerStatus: 'none' }
  const { completedTurnsByAnchor, latestCompletedAnswerId, finalAnswerStatusByItemId } =
    selectFinalAnswerProjection(state, threadId)
  const turn = completedTurnsByAnchor.get(item.id)
  const status = finalAnswerStatusByItemId.get(item.id) ?? 'none'
  return {
    ...(turn && {
      completedTurnStartedAt: turn.startedAt,
      completedTurnEndedAt: turn.endedAt,
      completedTurnWaitedMs: turn.waitedMs,
      completedTurnWasStopped: turn.wasStopped,
    }),
    latestCompletedAnswerId,
    finalAnswerStatus: status === 'candidate' && !isTurnActive ? 'confirmed' : status,
  }
}

/** Returns the turn whose duration is shown below the row. */
export function completedTurnOfEntry(
  state: ThreadRuntimeState,
  threadId: string,
  entry: TimelineEntry,
): CompletedTurn | undefined {
  const { completedTurnsByAnchor } = selectFinalAnswerProjection(state, threadId)
  if (completedTurnsByAnchor.size === 0) return undefined
  const anchor = entryItemIds(entry).findLast((id) => completedTurnsByAnchor.has(id))
  return anchor === undefined ? undefined : completedTurnsByAnchor.get(anchor)
}

function selectTurnProjection(state: ThreadRuntimeState, threadId: string): Cached {
  const seen = seenItems(state, threadId)
  const turns = state.runtimeCompletedTurnsByThread[threadId] ?? noTurns
  const cached = cache.get(threadId)
  if (cached && cached.turns === turns && isSameSeen(cached.seen, seen)) return cached

  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const start = firstChangedIndex(threadId, cached?.seen, seen)
  const finalAnswerStatusByItemId = answerStatuses(seen.ids, items, start, cached?.finalAnswerStatusByItemId)
  // New items of a running turn don't change where the durations of completed turns are shown, so keep those
  // positions.
  const keepsAnchors = cached !== undefined && cached.turns === turns && start > cached.lastAnchorPosition
  const made = keepsAnchors
    ? { ...cached, seen, finalAnswerStatusByItemId }
    : { seen, turns, finalAnswerStatusByItemId, ...anchorTurns(state, threadId, turns) }
  cache.set(threadId, made)
  return made
}

function anchorTurns(
  state: ThreadRuntimeState,
  threadId: string,
  turns: CompletedTurn[],
): Omit<Cached, 'seen' | 'turns' | 'finalAnswerStatusByItemId'> {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const anchored = anchorCompletedTurns(state, threadId, turns, selectDisplayedItemIds(state, threadId))
  const answer = [...anchored.byAnchor.keys()].findLast(
    (id) => items[id]?.type === 'assistant_message' && items[id].state === 'completed',
  )
  const anchors = new Set(turns.map(({ anchorItemId }) => anchorItemId))
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  return {
    anchored,
    completedTurnsByAnchor: anchored.byAnchor,
    latestCompletedAnswerId: answer ?? null,
    lastAnchorPosition: turns.length === 0 ? -1 : ids.findLastIndex((id) => anchors.has(id)),
  }
}

/**
 * Determines which messages are final answers of the agent. That only depends on the item after each message,
 * so only messages from `start` on, and the last one before, can have changed.
 */
function answerStatuses(
  ids: readonly string[],
  items: Readonly<Record<string, RuntimeItem>>,
  start: number,
  before: ReadonlyMap<string, FinalAnswerStatus> | undefined,
): ReadonlyMap<string, FinalAnswerStatus> {
  const statuses = new Map(start > 0 ? before : undefined)
  let next: RuntimeItem | undefined
  for (let position = ids.length - 1; position >= 0; position--) {
    const item = items[ids[position]!]
    if (!item || item.parentItemId) continue
    if (item.type === 'assistant_message') {
      const isAnswer = next && openingTypes.has(next.type)
      statuses.set(item.id, next ? (isAnswer ? 'confirmed' : 'none') : 'candidate')
    }
    if (position < start) break
    next = item
  }
  return statuses
}
