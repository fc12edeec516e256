import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { completedTurnOfEntry } from '../../state/conversation/projection/finalAnswers.ts'
import type { TimelineEntry } from '../../state/conversation/projection/timelineEntries.ts'
import type { ThreadRuntimeState } from '../../state/conversation/items/types.ts'
import { itemPlainText } from '../rows/itemPlainText.ts'

export type RowPlace = { threadId: string; isLive: boolean }

/**
 * Returns the type of a row. The list estimates the height of a row that isn't rendered yet from other rows
 * of the same type.
 */
export function timelineRowRecycleKey(
  state: ThreadRuntimeState,
  entry: TimelineEntry,
  index: number,
  place: RowPlace,
): string {
  const turn = completedTurnOfEntry(state, place.threadId, entry) ? ':turn' : ''
  if (entry.kind === 'tool_call_group') return `tool_call_group${place.isLive ? ':live' : ''}${turn}`
  if (entry.kind === 'image_group') {
    return `image_group:${place.isLive ? 'live' : entry.itemIds.length > 1 ? 'mosaic' : 'single'}${turn}`
  }
  const item = state.runtimeItemsByIdByThread[place.threadId]?.[entry.id]
  if (!item) return 'unknown'
  const { type } = item
  if (type !== 'assistant_message' && type !== 'user_message') return `${type}${turn}`
  if (place.isLive) return `${type}:live${turn}`

  const gap = type === 'user_message' && index > 0 ? ':gap' : ''
  // This runs outside the row's error boundary, so it doesn't trust the item's shape.
  const { content } = item.payload
  const hasImage = Array.isArray(content) && content.some((part) => isRecord(part) && part.kind === 'image')
  if (hasImage) return `${type}:media${gap}${turn}`
  const { length } = itemPlainText(item)
  return `${type}:${length <= 256 ? 'short' : length <= 2048 ? 'medium' : 'long'}${gap}${turn}`
}

/**
 * Returns the index of the last row that can still grow, or -1. Rows below it are messages that the host
 * hasn't reported yet.
 */
export function selectLiveTailIndex(
  state: ThreadRuntimeState,
  threadId: string,
  entries: readonly TimelineEntry[],
): number {
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const lastIndex = entries.findLastIndex(({ id }) => !items[id]?.payload.clientInputDelivery)
  const last = entries[lastIndex]
  // While a new turn starts, the last row still belongs to the previous turn, and can't grow any more.
  return last && completedTurnOfEntry(state, threadId, last) ? -1 : lastIndex
}
