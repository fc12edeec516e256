import { mergeCompletedTurns } from '../items/turns.ts'
import type { CompletedTurn, ThreadRuntimeState } from '../items/types.ts'

export type AnchoredTurns = {
  /** By the item after which the turn's time is shown. */
  byAnchor: ReadonlyMap<string, CompletedTurn>
  /** When the turn began that a message of the user started. */
  startedAtByUserMessage: ReadonlyMap<string, number>
  /** The last turn that took long enough to tell its time. */
  mostRecentDisplayable: CompletedTurn | null
}

/** What begins a turn, and why one failed. */
const typesWithoutTime: ReadonlySet<string> = new Set([
  'user_message',
  'provider_handoff',
  'model_switch',
  'error',
])
const SHORTEST_SHOWN_MS = 1000

/** Moves each turn to the last thing of it that is displayed, and lets no item carry two. */
export function anchorCompletedTurns(
  state: Pick<ThreadRuntimeState, 'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread'>,
  threadId: string,
  completedTurns: CompletedTurn[],
  displayedIds: readonly string[],
): AnchoredTurns {
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const turns = mergeCompletedTurns([], completedTurns)
  const shownAnchors = findShownAnchors(ids, displayedIds, turns, (id) => items[id]?.type)

  const used = new Set<string>()
  const anchored = turns.map((turn) => {
    const { anchorItemId } = turn
    if (anchorItemId === null) return turn
    // The anchor's page of history isn't there yet.
    const shown = shownAnchors.has(anchorItemId) ? shownAnchors.get(anchorItemId) : anchorItemId
    const free = shown && !(shownAnchors.has(anchorItemId) && used.has(shown)) ? shown : null
    if (free) used.add(free)
    return free === anchorItemId ? turn : { ...turn, anchorItemId: free }
  })
  const byAnchor = new Map(
    anchored.flatMap((turn) => (turn.anchorItemId === null ? [] : [[turn.anchorItemId, turn] as const])),
  )
  return {
    byAnchor,
    startedAtByUserMessage: startTimes(ids, byAnchor, (id) => {
      const item = items[id]
      return item?.type === 'user_message' && !item.parentItemId
    }),
    mostRecentDisplayable:
      anchored.findLast(({ startedAt, endedAt }) => endedAt - startedAt >= SHORTEST_SHOWN_MS) ?? null,
  }
}

/** For each anchor in the list the last displayed item up to it that belongs to the agent's side of a turn. */
function findShownAnchors(
  ids: readonly string[],
  displayedIds: readonly string[],
  turns: readonly CompletedTurn[],
  typeOf: (id: string) => string | undefined,
): Map<string, string | null> {
  const anchors = new Set(turns.map(({ anchorItemId }) => anchorItemId))
  const shown = new Map<string, string | null>()
  let lastShown: string | null = null
  let displayed = 0
  for (const id of ids) {
    if (id === displayedIds[displayed]) {
      displayed++
      if (!typesWithoutTime.has(typeOf(id) ?? '')) lastShown = id
    }
    if (anchors.has(id)) shown.set(id, lastShown)
  }
  return shown
}

/** A turn that several messages led to began with none of them in particular. */
function startTimes(
  ids: readonly string[],
  byAnchor: ReadonlyMap<string, CompletedTurn>,
  isUserMessage: (id: string) => boolean,
): Map<string, number> {
  const startedAt = new Map<string, number>()
  let messages: string[] = []
  for (const id of ids) {
    if (isUserMessage(id)) messages.push(id)
    const turn = byAnchor.get(id)
    if (!turn) continue
    if (messages.length === 1) startedAt.set(messages[0]!, turn.startedAt)
    messages = []
  }
  return startedAt
}
