import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { ConversationSearchMatchReaders } from '../ports.ts'
import { loadOlderRuntimeHistory } from './loadOlderRuntimeHistory.ts'

/**
 * Loads older pages until the item is there. False if the history doesn't have it, or if `isCurrent` returns
 * false.
 */
export async function loadRuntimeItemThroughHistory(
  threadId: string,
  itemId: string,
  isCurrent: () => boolean,
): Promise<boolean> {
  const isLoaded = () => useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[itemId] !== undefined
  while (isCurrent() && !isLoaded()) {
    if (!(await loadOlderRuntimeHistory(threadId))) break
  }
  return isCurrent() && isLoaded()
}

export type FocusedHistory =
  /** `neighbors`: whether the items around the found one were read too. */
  | { kind: 'focused'; threadId: string; itemId: string; items: HostRuntimeItem[]; neighbors: boolean }
  /** The host can't locate the item. Page back to it instead. */
  | { kind: 'legacy' }
  | { kind: 'unavailable' }

/** Number of items to read before and after an item that a search has found. */
const NEIGHBORS = 8

/** Reads a message found by search and the items around it, without loading the history in between. */
export async function readFocusedHistoryWindow(
  threadId: string,
  itemId: string,
  isCurrent: () => boolean,
  signal: AbortSignal,
  readers: ConversationSearchMatchReaders,
): Promise<FocusedHistory> {
  const isWanted = () => isCurrent() && !signal.aborted

  let located: Awaited<ReturnType<ConversationSearchMatchReaders['readLocatedItem']>> | undefined
  try {
    located = await readers.readLocatedItem(signal)
  } catch {
    return isWanted() ? { kind: 'legacy' } : { kind: 'unavailable' }
  }
  if (!isWanted()) return { kind: 'unavailable' }
  if (located.position === undefined) return { kind: 'legacy' }

  const { item, position } = located
  const window = await readers.readWindow(position + NEIGHBORS + 1, signal).catch(() => undefined)
  if (!isWanted()) return { kind: 'unavailable' }
  const neighbors = window?.some(({ id }) => id === itemId) ?? false
  return { kind: 'focused', threadId, itemId, items: neighbors ? window! : [item], neighbors }
}
