import { useEffect, useState } from 'react'
import { shallow } from 'zustand/shallow'
import { isTurnActiveStatus, type Thread } from '../../contracts/records/threads/thread.ts'
import { useAppStore } from '../../state/app/store.ts'
import { isSameSeen, seenItems } from '../../state/conversation/projection/firstChangedIndex.ts'
import { threadsById } from '../../state/selectors/records.ts'

/**
 * Returns the last shown conversations, newest first. Their panes stay mounted, so that returning to one only
 * has to show it. If a hidden conversation changes, it is removed from this list, and renders again when the
 * user returns. Otherwise, its new items would be animated as if they had just arrived.
 */
export function usePanesPutAside(shownIds: readonly string[], most: number): readonly string[] {
  const [{ lastShownIds, asideIds }, setPanes] = useState({
    lastShownIds: shownIds,
    asideIds: [] as string[],
  })
  if (!shallow(lastShownIds, shownIds)) {
    const { threads } = useAppStore.getState()
    // If there are fewer panes than before, the user has closed one, and not switched to another
    // conversation.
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

/**
 * Whether no turn is running in a conversation, so that it may stay mounted while it is hidden. During a
 * turn, the agent's answer grows, and the check for changes in hidden conversations doesn't notice that.
 */
function isAtRest(thread: Thread | undefined): boolean {
  return thread?.presentationMode === 'gui' && !isTurnActiveStatus(thread.status)
}
