import type { HostRuntimeItem } from '../../contracts/records/threads/runtimeEvent.ts'
import { useAppStore } from '../../state/app/store.ts'
import type { ConversationSearchMatchReaders } from '../ports.ts'
import { loadOlderRuntimeHistory } from './loadOlderRuntimeHistory.ts'

/** Pages back until the item is there. False when it isn't in the history, or nobody waits for it any more. */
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
  /** `neighbors`: the items around the found one came along. */
  | { kind: 'focused'; threadId: string; itemId: string; items: HostRuntimeItem[]; neighbors: boolean }
  /** The host can't tell where the item stands: page back to it instead. */
  | { kind: 'legacy' }
  | { kind: 'unavailable' }

/** Items on each side of a found one. */
const NEIGHBORS = 8

/** Reads a found message with its surroundings, however far back in the history it is. */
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
