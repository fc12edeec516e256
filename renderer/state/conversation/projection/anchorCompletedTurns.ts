import { mergeCompletedTurns } from '../items/turns.ts'
import type { CompletedTurn, ThreadRuntimeState } from '../items/types.ts'

export type AnchoredTurns = {
  /** Keyed by the item after which the turn's duration is shown. */
  byAnchor: ReadonlyMap<string, CompletedTurn>
  /** Maps a user message to the start time of the turn that it began. */
  startedAtByUserMessage: ReadonlyMap<string, number>
  /** The last turn that was long enough to show its duration. */
  mostRecentDisplayable: CompletedTurn | null
}

/** Items that start a turn, and errors. A turn's duration is never shown after them. */
const typesWithoutTime: ReadonlySet<string> = new Set([
  'user_message',
  'provider_handoff',
  'model_switch',
  'error',
])
const SHORTEST_SHOWN_MS = 1000

/**
 * Finds the last displayed item of each turn, after which the turn's duration is shown. Each item shows the
 * duration of one turn at most.
 */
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
    // If the turn's last item isn't loaded yet, keep its id. The duration is then shown once the item is
    // loaded.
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

/**
 * Maps each turn's last item to the displayed item below which the turn's duration is shown. That is the item
 * itself, or the last one before it that can show a duration.
 */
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

/**
 * Maps user messages to the time at which their turn started. If several messages led to one turn, all of
 * them are left out.
 */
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
