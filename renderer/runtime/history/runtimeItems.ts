import type { RuntimeHistoryState } from './runtimeHistoryState.ts'

interface Item {
  id: string
  type: string
}

const keys = new WeakMap<object, string>()

/** Stays the same when an item is replaced by another one for the same row, an optimistic message for instance. */
export function runtimeItemKey(item: Item): string {
  return keys.get(item) ?? item.id
}

export function aliasRuntimeItemKey(item: Item, replaced: Item): void {
  keys.set(item, runtimeItemKey(replaced))
}

/** Errors and goals can stand anywhere, so paging never orients itself by them. */
export function isTranscriptAnchorItem(item: Item | null | undefined): boolean {
  return item != null && item.type !== 'error' && item.type !== 'goal'
}

/** A goal set before the thread went to another agent no longer counts. */
export function noteObsoleteGoalItem(
  state: RuntimeHistoryState,
  itemIds: readonly string[],
  itemsById: Readonly<Record<string, Item | undefined>>,
): void {
  if (state.unlocatedControl) return
  let isHandedOver = false
  for (let index = itemIds.length - 1; index >= 0; index--) {
    const item = itemsById[itemIds[index]!]
    if (item?.type === 'provider_handoff') isHandedOver = true
    if (item?.type !== 'goal') continue
    state.obsoleteGoalId = isHandedOver ? item.id : null
    return
  }
}
