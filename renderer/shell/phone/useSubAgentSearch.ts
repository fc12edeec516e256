/*
 * Tells whether a call is in the app store and, while it isn't, pages back through the thread's
 * history. One effect holds a lease on that history; the other searches once the lease and the
 * hydration have settled.
 */
import { useEffect, useState } from 'react'
import { useAppStore } from '../../state/app/store.ts'
import { olderHistoryCursor } from '../../threads/history/paging.ts'
import { loadRuntimeItemThroughHistory } from '../../threads/history/reachItem.ts'
import { retainThreadHistory } from '../../threads/history/retainThreadHistory.ts'

type Search = 'searching' | 'found' | 'failed' | 'exhausted'

/** Loads a thread's history page by page, until it contains the call that started a sub-agent. */
export function useSubAgentSearch(threadId: string, itemId: string): Search {
  const [outcome, setOutcome] = useState<Search>('searching')
  const isKnown = useAppStore((state) => state.runtimeItemsByIdByThread[threadId]?.[itemId] !== undefined)
  const hydration = useAppStore((state) => state.runtimeHydrationStatus[threadId])
  const [isLeaseSettled, setIsLeaseSettled] = useState(false)

  useEffect(() => {
    const { ready, release } = retainThreadHistory(threadId)
    ready.then(
      () => setIsLeaseSettled(true),
      () => setOutcome('failed'),
    )
    return release
  }, [threadId])

  // A hydration status that is undefined counts as ready; only pending and failed hold the search
  // back.
  const isReady = isLeaseSettled && hydration !== 'pending' && hydration !== 'failed'
  useEffect(() => {
    if (!isReady || isKnown) return
    let isCurrent = true
    const end = (result: Search) => isCurrent && setOutcome(result)
    // A hit sets no outcome, because 'found' comes from isKnown alone. After a miss, a null cursor
    // means no older page is left; otherwise the search counts as failed.
    loadRuntimeItemThroughHistory(threadId, itemId, () => isCurrent).then(
      (isFound) => isFound || end(olderHistoryCursor(threadId) === null ? 'exhausted' : 'failed'),
      () => end('failed'),
    )
    // Makes a replaced or unmounted search drop its late result.
    return () => void (isCurrent = false)
  }, [isReady, isKnown, threadId, itemId])

  return isKnown ? 'found' : isLeaseSettled && hydration === 'failed' ? 'failed' : outcome
}
