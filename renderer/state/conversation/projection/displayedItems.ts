import { isSameData } from '../../../contracts/helpers/isSameData.ts'
import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import { errorDockState, isFailure } from '../../../thread-pane/compose/errorDockStates.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../items/types.ts'
import { firstChangedIndex, isSameSeen, seenItems, type SeenItems } from './firstChangedIndex.ts'
import { itemPlace } from './itemPlaces.ts'
import { isSubstantiveAgentItem } from './isSubstantiveAgentItem.ts'
import { isEmptiedPlan, planDockStateOf } from './planSteps.ts'
import { createProjectionCache } from './projectionCache.ts'

export type DisplayedItems = {
  seen: SeenItems
  ids: readonly string[]
  /** For each displayed item, its position in the thread's list. */
  positions: readonly number[]
  /** How many items at the start of the list are the same as in the previous result. */
  stableLength: number
}

const cache = createProjectionCache<DisplayedItems>()
const noIds: readonly string[] = []

/**
 * Returns the ids of the items that the conversation shows, in order. `hiddenItemId` is an item that one of
 * the thread's docks (panels such as the plan) already shows. The list keeps its identity while it contains
 * the same ids.
 */
export function selectDisplayedItemIds(
  state: ThreadRuntimeState,
  threadId: string,
  hiddenItemId = '',
): readonly string[] {
  return selectDisplayedItems(state, threadId, hiddenItemId).ids
}

export function selectDisplayedItems(
  state: ThreadRuntimeState,
  threadId: string,
  hiddenItemId: string,
): DisplayedItems {
  const seen = seenItems(state, threadId)
  const cached = cache.get(threadId, hiddenItemId)
  if (cached && isSameSeen(cached.seen, seen)) return cached

  const start = firstChangedIndex(threadId, cached?.seen, seen)
  const stableLength = cached ? countBefore(cached.positions, start) : 0
  const ids = cached ? cached.ids.slice(0, stableLength) : []
  const positions = cached ? cached.positions.slice(0, stableLength) : []
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  for (let position = start; position < seen.ids.length; position++) {
    const id = seen.ids[position]!
    const item = items[id]
    if (!item || id === hiddenItemId || !isDisplayed(item)) continue
    ids.push(id)
    positions.push(position)
  }
  const displayed = { seen, ids: sameList(cached?.ids, seen.ids, ids), positions, stableLength }
  cache.set(threadId, displayed, hiddenItemId)
  return displayed
}

/**
 * Whether the conversation shows the item. Must not depend on other items, or on the text of an item that is
 * still running, because new text doesn't trigger another check.
 */
function isDisplayed(item: RuntimeItem): boolean {
  // The steps of a sub-agent are shown together with it.
  if (item.parentItemId) return false
  // An error gets a row, unlike a warning. The row stays empty until the user's next message removes the
  // error from the panel above the composer.
  if (item.type === 'error') return isFailure(errorDockState(item))
  const place = itemPlace(item)
  if (place === undefined || place === 'dock') return false
  // Questions are shown above the composer until they are answered or the turn ends. Only then do they get a
  // row in the conversation.
  if (item.type === 'question_answer')
    return item.state === 'completed' && !isSameData(item.payload.questions, [])
  const isComplete = item.state === 'completed' && !item.detailsDeferred
  if (item.type === 'plan') return isComplete ? planDockStateOf(item) !== undefined : !isEmptiedPlan(item)
  if (item.type === 'reasoning') return !isComplete || /\S/.test(item.streams.reasoning_text ?? '')
  return isSubstantiveAgentItem(item)
}

function sameList(
  cached: readonly string[] | undefined,
  all: readonly string[],
  ids: readonly string[],
): readonly string[] {
  if (ids.length === 0) return noIds
  if (cached && isSameList(cached, ids)) return cached
  return ids.length === all.length ? all : ids
}

/** Returns how many of the ascending numbers are below the limit. */
function countBefore(numbers: readonly number[], limit: number): number {
  let [low, high] = [0, numbers.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (numbers[middle]! < limit) low = middle + 1
    else high = middle
  }
  return low
}
