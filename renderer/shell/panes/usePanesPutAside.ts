import { useEffect, useState } from 'react'
import { shallow } from 'zustand/shallow'
import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isSameSeen, seenItems } from '../../state/conversation/projection/firstChangedIndex.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * The conversations that were shown last, newest first: their panes stay mounted, and going back to one only shows it. One
 * that changes meanwhile leaves. It is drawn anew, or what came in unseen would make its entrance then.
 */
export function usePanesPutAside(shownIds: readonly string[], most: number): readonly string[] {
  const [{ lastShownIds, asideIds }, setPanes] = useState({
    lastShownIds: shownIds,
    asideIds: [] as string[],
  })
  if (!shallow(lastShownIds, shownIds)) {
    const { threads } = useAppStore.getState()
    // With fewer panes than before, one was closed.
    const isSwitch = shownIds.length >= lastShownIds.length
    const left = lastShownIds.filter((id) => isSwitch && isAtRest(threadsById(threads).get(id)))
    const next = [...new Set([...left, ...asideIds])].filter((id) => !shownIds.includes(id))
    setPanes({ lastShownIds: shownIds, asideIds: next.slice(0, most) })
  }

  useEffect(() => {
    if (asideIds.length === 0) return undefined
    const left = asideIds.map((id) => ({ id, seen: seenItems(useAppStore.getState(), id) }))
    return useAppStore.subscribe((state) => {
      const unchanged = left.filter(
        ({ id, seen }) =>
          isAtRest(threadsById(state.threads).get(id)) && isSameSeen(seen, seenItems(state, id)),
      )
      if (unchanged.length < left.length)
        setPanes((panes) => ({ ...panes, asideIds: unchanged.map(({ id }) => id) }))
    })
  }, [asideIds])
  return asideIds.slice(0, most)
}

/** Of a conversation. The text of an answer grows without a sign that this could watch. */
function isAtRest(thread: Thread | undefined): boolean {
  return thread?.presentationMode === 'gui' && !isTurnActiveStatus(thread.status)
}
