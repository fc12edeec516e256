import { removeItems, replaceItems, type ItemsState } from './removeItems.ts'
import { applyStreamRetention } from './streams.ts'
import type { RuntimeItem } from './types.ts'

/*
 * Changes a thread's items when its history is loaded or unloaded. Protected items, such as the current goal
 * and the steps of the current plan, stay when the history around them is unloaded, because they are also
 * shown without it. They move to their place when it is loaded.
 */

const none: ReadonlySet<string> = new Set()

/**
 * Adds the first page of a thread's history. Does nothing if live events have already added items. The caller
 * then has to merge the page.
 */
export function installItems(
  state: ItemsState,
  threadId: string,
  items: readonly RuntimeItem[],
): Partial<ItemsState> {
  if (state.runtimeItemIdsByThread[threadId]?.length) return {}
  return replaceItems(
    state,
    threadId,
    items.map(({ id }) => id),
    itemRecord(items),
  )
}

export function prependItems(
  state: ItemsState,
  threadId: string,
  items: readonly RuntimeItem[],
  protectedIds = none,
): Partial<ItemsState> {
  const held = state.runtimeItemsByIdByThread[threadId] ?? {}
  const page = new Map<string, RuntimeItem>()
  for (const item of items) {
    if (!page.has(item.id) && (!held[item.id] || protectedIds.has(item.id))) page.set(item.id, item)
  }
  if (page.size === 0) return {}
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const nextIds = [
    ...ids.filter((id) => protectedIds.has(id) && !page.has(id)),
    ...page.keys(),
    ...ids.filter((id) => !protectedIds.has(id)),
  ]
  return replaceItems(state, threadId, nextIds, { ...itemRecord([...page.values()]), ...held })
}

export function trimItems(
  state: ItemsState,
  threadId: string,
  start: number,
  count: number,
  protectedIds = none,
): Partial<ItemsState> {
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  if (count <= 0 || start < 0) return {}
  const range = ids.slice(start, start + count)
  return removeItems(state, threadId, new Set(range.filter((id) => !protectedIds.has(id))))
}

export function moveItemBefore(
  state: ItemsState,
  threadId: string,
  itemId: string,
  beforeItemId: string,
): Partial<ItemsState> {
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  if (itemId === beforeItemId || !ids.includes(itemId) || !ids.includes(beforeItemId)) return {}
  const moved = ids.flatMap((id) => {
    if (id === itemId) return []
    return id === beforeItemId ? [itemId, id] : [id]
  })
  return { runtimeItemIdsByThread: { ...state.runtimeItemIdsByThread, [threadId]: moved } }
}

function itemRecord(items: readonly RuntimeItem[]): Record<string, RuntimeItem> {
  return Object.fromEntries(items.map((item) => [item.id, applyStreamRetention(item)]))
}
