import type { RuntimeEventOf } from '../../../contracts/records/threads/runtimeEvent.ts'
import { forgetThreadPromptIndex } from '../../../runtime/history/threadPromptIndex.ts'
import { dropKey, dropKeys, setKey } from '../../app/recordKeys.ts'
import type { RuntimeItem, ThreadRuntimeState } from './types.ts'

export type ItemsState = Pick<ThreadRuntimeState, 'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread'>

/** Replaces all items of a thread. `ids` contains their order. */
export function replaceItems(
  state: ItemsState,
  threadId: string,
  ids: string[],
  items: Record<string, RuntimeItem>,
): ItemsState {
  return {
    runtimeItemIdsByThread: { ...state.runtimeItemIdsByThread, [threadId]: ids },
    runtimeItemsByIdByThread: { ...state.runtimeItemsByIdByThread, [threadId]: items },
  }
}

export function removeItems(
  state: ItemsState,
  threadId: string,
  removed: ReadonlySet<string>,
): Partial<ItemsState> {
  const ids = state.runtimeItemIdsByThread[threadId]
  if (!ids || removed.size === 0) return {}
  const items = dropKeys(state.runtimeItemsByIdByThread[threadId] ?? {}, removed)
  return replaceItems(
    state,
    threadId,
    ids.filter((id) => !removed.has(id)),
    items,
  )
}

/**
 * Removes the items that the host has removed from the end of the conversation, for instance because the user
 * has gone back to an earlier point.
 */
export function truncateRuntimeAfterItem(
  state: ItemsState & Pick<ThreadRuntimeState, 'runtimeCompletedTurnsByThread' | 'runtimeContextByThread'>,
  threadId: string,
  event: RuntimeEventOf<'runtime.truncated'>,
): Partial<ThreadRuntimeState> {
  forgetThreadPromptIndex(threadId)
  const byThread = state.runtimeCompletedTurnsByThread
  const turns = byThread[threadId] ?? []
  const removedAnchors = new Set(event.removedCompletedTurnAnchors)
  const keptTurns = turns.filter(({ anchorItemId }) => !anchorItemId || !removedAnchors.has(anchorItemId))
  const patch: Partial<ThreadRuntimeState> = {
    ...(keptTurns.length < turns.length && {
      runtimeCompletedTurnsByThread: setKey(byThread, threadId, keptTurns),
    }),
    // Forget how full the context was, because only the agent's next session can report that now.
    runtimeContextByThread: dropKey(state.runtimeContextByThread, threadId),
  }

  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const lastKept = ids.indexOf(event.itemId)
  if (lastKept < 0 || lastKept === ids.length - 1) return patch
  return { ...patch, ...removeItems(state, threadId, new Set(ids.slice(lastKept + 1))) }
}

/** Removes the reasoning at the end of an interrupted turn, if the agent did nothing after it. */
export function dropTrailingReasoning(state: ItemsState, threadId: string): Partial<ItemsState> {
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const reasoning = new Set<string>()
  for (let index = ids.length - 1; index >= 0; index--) {
    const item = items[ids[index]!]
    if (!item) break
    if (item.parentItemId || item.type === 'plan' || item.type === 'error') continue
    if (item.type !== 'reasoning') break
    reasoning.add(item.id)
  }
  return removeItems(state, threadId, reasoning)
}
