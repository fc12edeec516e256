import type { RuntimeHistoryState } from './runtimeHistoryState.ts'

interface Item {
  id: string
  type: string
}

const keys = new WeakMap<object, string>()

/**
 * Returns a key that stays the same when an item is replaced, such as an optimistic message by the host's
 * own.
 */
export function runtimeItemKey(item: Item): string {
  return keys.get(item) ?? item.id
}

export function aliasRuntimeItemKey(item: Item, replaced: Item): void {
  keys.set(item, runtimeItemKey(replaced))
}

/**
 * Whether an item can mark where a page of the history starts. Errors and goals can't, because they may
 * appear anywhere in a history.
 */
export function isTranscriptAnchorItem(item: Item | null | undefined): boolean {
  return item != null && item.type !== 'error' && item.type !== 'goal'
}

/**
 * Notes the thread's newest goal as obsolete if the thread was handed to another agent after the goal was
 * set.
 */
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
