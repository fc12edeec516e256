import type { RuntimeItemsPage } from '../../runtime/history/readViewedThreadHistoryPage.ts'
import {
  getRuntimeHistoryState,
  type RuntimeHistoryState,
} from '../../runtime/history/runtimeHistoryState.ts'
import { isTranscriptAnchorItem, runtimeItemKey } from '../../runtime/history/runtimeItems.ts'
import { viewedThread } from '../../runtime/history/viewedThreads.ts'
import { useAppStore } from '../../state/app/store.ts'
import { MAX_PAGES_PER_WALK } from '../limits.ts'
import type { OlderHistoryPage } from '../ports.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'
import { historyIdentity, olderHistoryCursor } from './paging.ts'

/** Reads the newest page if no position is given. */
export type ReadHistoryPage = (beforePosition: number | undefined) => Promise<RuntimeItemsPage | undefined>

export type OlderPageResult =
  | { kind: 'page'; page: RuntimeItemsPage }
  /** The pages that were read contain nothing to show. The next call continues the search. */
  | { kind: 'progress' }
  | { kind: 'unavailable' }

const unavailable: OlderPageResult = { kind: 'unavailable' }

/**
 * Reads the page right before the oldest loaded item. If the position of that item is unknown
 * (`needsRebase`), first searches the pages for the item.
 */
export async function fetchOlderHistoryPage(
  threadId: string,
  readPage: ReadHistoryPage,
  isWanted: () => boolean,
  observePage?: (page: OlderHistoryPage) => void,
): Promise<OlderPageResult> {
  const history = getRuntimeHistoryState(threadId)
  const boundary = oldestLoadedAnchor(threadId, history)
  const boundaryItemId = boundary?.id ?? null
  if (history.scan && history.scan.boundaryItemId !== boundaryItemId) history.scan = null
  const cursor = olderHistoryCursor(threadId)
  if (cursor == null) return unavailable
  let position: number | undefined = cursor

  let findingBoundary = history.scan?.findingBoundary ?? (history.needsRebase && boundary !== undefined)
  const isSameHistory = historyIdentity(threadId)
  const isCurrent = () => isWanted() && isSameHistory() && (!boundary || isLoaded(threadId, boundary.id))
  // Ask the host for the position of the oldest loaded item. The last known position may be outdated, because
  // items were removed from memory or the history has changed since.
  if (findingBoundary && !history.scan) position = await positionAfter(threadId, runtimeItemKey(boundary!))

  for (let pages = 0; pages < MAX_PAGES_PER_WALK; pages++) {
    if (!isCurrent()) return unavailable
    const page = await readPage(position)
    if (!page || !isCurrent()) return unavailable
    checkHistoryCursor(page.nextCursor, position)

    let items = page.items
    let foundBoundaryId: string | undefined
    if (findingBoundary) {
      const key = runtimeItemKey(boundary!)
      const index = items.findIndex(({ id }) => id === key)
      if (index >= 0) {
        findingBoundary = false
        foundBoundaryId = key
        items = items.slice(0, index)
      } else if (page.nextCursor === null) {
        history.scan = null
        return unavailable
      }
    }
    if (!findingBoundary) {
      if (position !== undefined) {
        const boundaryOfPage = foundBoundaryId && { boundaryItemId: foundBoundaryId }
        observePage?.({ ...page, beforePosition: position, ...boundaryOfPage })
      }
      if (items.length > 0 || page.nextCursor === null) return { kind: 'page', page: { ...page, items } }
    }
    if (page.nextCursor === null) return unavailable
    position = page.nextCursor
    history.scan = { beforePosition: position, boundaryItemId, findingBoundary }
  }
  return { kind: 'progress' }
}

/** Throws if the cursor doesn't advance, because the search would then never end. */
export function checkHistoryCursor(nextCursor: number | null, position = Infinity): void {
  const isValid =
    nextCursor === null || (Number.isSafeInteger(nextCursor) && nextCursor >= 0 && nextCursor < position)
  if (!isValid) throw new Error('Runtime history page cursor did not advance.')
}

/**
 * The position right after an item, or undefined if the host can't locate it. The search then starts
 * at the end of the history.
 */
async function positionAfter(threadId: string, hostItemId: string): Promise<number | undefined> {
  const session = viewedThread(threadId)?.session
  const located = await session
    ?.withClient((client) => client.threadHistoryLocatedItem(session.hostId, hostItemId))
    .catch(() => undefined)
  return located?.position === undefined ? undefined : located.position + 1
}

function oldestLoadedAnchor(
  threadId: string,
  { sparseControlIds }: RuntimeHistoryState,
): RuntimeItem | undefined {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const id = runtimeItemIdsByThread[threadId]?.find(
    (each) => isTranscriptAnchorItem(items[each]) && !sparseControlIds.has(each),
  )
  return id === undefined ? undefined : items[id]
}

function isLoaded(threadId: string, itemId: string): boolean {
  return useAppStore.getState().runtimeItemsByIdByThread[threadId]?.[itemId] !== undefined
}
