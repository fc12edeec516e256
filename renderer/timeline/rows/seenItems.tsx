/*
 * Plays an entrance animation once for each tool call that was observed live. The provider holds
 * one mutable set of item ids, filled at mount with the ids the store already has, so those do not
 * animate. Marking and animating both add to this set in layout effects, and since it is changed
 * in place, adding an id renders nothing.
 */
import {
  createContext,
  useContext,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
} from 'react'
import { useAppStore } from '../../state/app/store.ts'
import type { RuntimeItem } from '../../state/conversation/items/types.ts'

const ENTER_CLASS = 'animate-tool-call-enter'

const SeenItemsContext = createContext<Set<string> | undefined>(undefined)

/** Remembers which items a list has shown, so that each one is animated only once. */
export function SeenItemsProvider({ threadId, children }: { threadId: string; children: ReactNode }) {
  const [seen] = useState(() => new Set(useAppStore.getState().runtimeItemIdsByThread[threadId]))
  useEffect(
    () =>
      useAppStore.subscribe(({ runtimeItemIdsByThread }) => {
        const ids = runtimeItemIdsByThread[threadId] ?? []
        // Clean up only when more than half of the remembered ids must be stale: with 10 current
        // ids, 20 remembered ones stay and a 21st starts the cleanup.
        if (seen.size <= 2 * ids.length) return
        const kept = new Set(ids)
        for (const id of seen) if (!kept.has(id)) seen.delete(id)
      }),
    [threadId, seen],
  )
  return <SeenItemsContext value={seen}>{children}</SeenItemsContext>
}

export function useMarkItemsSeen(ids: readonly string[]): void {
  const seen = useContext(SeenItemsContext)
  const lastMarked = useRef<string>(undefined)
  useLayoutEffect(() => {
    // Walk back from the end to the id marked last time, so that appended ids are cheap to add. If
    // that id is gone, the whole list is added again, which a set tolerates.
    for (let index = ids.length - 1; index >= 0 && ids[index] !== lastMarked.current; index--)
      seen?.add(ids[index]!)
    lastMarked.current = ids.at(-1)
  }, [ids, seen])
}

export function ToolCallEnterAnimation({ item, children }: { item: RuntimeItem; children: ReactNode }) {
  const seen = useContext(SeenItemsContext)
  const wrapper = useRef<HTMLDivElement>(null)
  const { id, observedLive } = item
  useLayoutEffect(() => {
    // Test the set before the id is added below, or nothing would ever animate.
    if (observedLive && seen && !seen.has(id)) wrapper.current?.classList.add(ENTER_CLASS)
    seen?.add(id)
  }, [id, observedLive, seen])
  return (
    <div ref={wrapper} onAnimationEnd={({ currentTarget }) => currentTarget.classList.remove(ENTER_CLASS)}>
      {children}
    </div>
  )
}
