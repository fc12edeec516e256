import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import type { ThreadRuntimeState } from '../items/types.ts'
import { firstChangedIndex, isSameSeen, seenItems, type SeenItems } from './firstChangedIndex.ts'
import { createProjectionCache } from './projectionCache.ts'

export type ChildIndex = ReadonlyMap<string, readonly string[]>

const cache = createProjectionCache<{ seen: SeenItems; children: Map<string, string[]> }>()
const noChildren: readonly string[] = []

/** Returns the ids of an item's children in timeline order, for instance the steps of a sub-agent. */
export function selectChildItemIds(
  state: ThreadRuntimeState,
  threadId: string,
  parentItemId: string,
): readonly string[] {
  return selectChildIndex(state, threadId).get(parentItemId) ?? noChildren
}

/** Returns the children of every item that has some. A list keeps its identity until its ids change. */
export function selectChildIndex(state: ThreadRuntimeState, threadId: string): ChildIndex {
  const seen = seenItems(state, threadId)
  const cached = cache.get(threadId)
  if (cached && isSameSeen(cached.seen, seen)) return cached.children

  // If items were only added at the end, the cached lists can be extended, because an item never gets another
  // parent.
  const isAppended = firstChangedIndex(threadId, cached?.seen, seen) > 0
  const children = isAppended && cached ? cached.children : new Map<string, string[]>()
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const added = new Map<string, string[]>()
  for (let index = isAppended && cached ? cached.seen.ids.length : 0; index < seen.ids.length; index++) {
    const id = seen.ids[index]!
    const parentId = items[id]?.parentItemId
    if (!parentId) continue
    const siblings = added.get(parentId)
    if (siblings) siblings.push(id)
    else added.set(parentId, [...(children.get(parentId) ?? []), id])
  }
  for (const [parentId, ids] of added) {
    const known = cached?.children.get(parentId)
    children.set(parentId, known && isSameList(known, ids) ? known : ids)
  }
  cache.set(threadId, { seen, children })
  return children
}
